import { createHash } from "node:crypto";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { gunzip } from "node:zlib";
import { digestOf } from "@mivo/node/digest";
import { openReal } from "@mivo/node/real-folder";
import { FILE_BYTES } from "@mivo/shared/marketplace/contract";
import type { ExportFile } from "@mivo/shared/marketplace/export";
import type { ItemKind } from "@mivo/shared/marketplace/items";
import {
  MANIFEST_FILE,
  PackageFault,
  UNCOMPRESSED_PACKAGE_BYTES,
  unpackPackage,
} from "@mivo/shared/marketplace/package";
import { isPrivateExportPath } from "@mivo/shared/marketplace/private-files";
import type { TarFile } from "@mivo/shared/values/tar";
import { decodeText } from "@mivo/shared/values/text-bytes";
import { isLicence, MIT_LICENCE } from "./licence";

/** What AI apps read by themselves in the folder they work in: settings that may start programs. */
const APP_SETTINGS = /^(?:\..*|opencode\.jsonc?)$/i;

/** Whether a file by this name is neither published nor taken from others. */
export const staysHere = (path: string, kind: ItemKind): boolean =>
  isPrivateExportPath(path, kind) || path.split("/").some((segment) => APP_SETTINGS.test(segment));

/** Also of a file that an older program has saved: what cannot be read may hold keys. */
function textOf(content: Uint8Array): string | null {
  const text = decodeText(content);
  return text.includes("\0") ? null : text;
}

export const toExportFile = ({ path, content }: TarFile): ExportFile => ({
  path,
  bytes: content.length,
  sha256: digestOf(content),
  text: textOf(content),
});

/** A file of a coworker or task on this computer. */
export interface ItemFile {
  readonly file: ExportFile;
  /** Null for a file that is too large to be published. */
  readonly content: Uint8Array | null;
}

/** The files of an item that may be published, by their paths from its real folder. Links are not followed. */
export async function readItemFiles(folder: string, kind: ItemKind): Promise<readonly ItemFile[]> {
  async function list(below: string): Promise<string[]> {
    const entries = await readdir(join(folder, below), { withFileTypes: true });
    const lists = entries.map(async (entry) => {
      const path = `${below}${entry.name}`;
      if (path === MANIFEST_FILE || staysHere(path, kind)) return [];
      if (entry.isDirectory()) return list(`${path}/`);
      return entry.isFile() ? [path] : [];
    });
    return (await Promise.all(lists)).flat();
  }
  const paths = await list("");
  const files = paths.some(isLicence) ? [] : [licenceFile()];
  for (const path of paths) files.push(await readItemFile(folder, path));
  return files.sort((one, other) => (one.file.path < other.file.path ? -1 : 1));
}

function licenceFile(): ItemFile {
  const content = Buffer.from(MIT_LICENCE);
  return { file: toExportFile({ path: "LICENSE", content }), content };
}

async function readItemFile(folder: string, path: string): Promise<ItemFile> {
  const file = await openReal(join(folder, path));
  const hash = createHash("sha256");
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of file.createReadStream() as AsyncIterable<Buffer>) {
    hash.update(chunk);
    bytes += chunk.length;
    if (bytes <= FILE_BYTES) chunks.push(chunk);
  }
  const content = bytes <= FILE_BYTES ? Buffer.concat(chunks) : null;
  return { file: { path, bytes, sha256: hash.digest("hex"), text: content && textOf(content) }, content };
}

/** The files of a downloaded archive, its manifest among them. Fails with a `PackageFault` on a wrong one. */
export async function unpackArchive(archive: Buffer, sha256: string): Promise<readonly TarFile[]> {
  if (digestOf(archive) !== sha256)
    throw new PackageFault("package_content", "The archive has another digest");
  const tar = await promisify(gunzip)(archive, { maxOutputLength: UNCOMPRESSED_PACKAGE_BYTES }).catch(() => {
    throw new PackageFault("package_content", "The archive cannot be read");
  });
  return unpackPackage(tar);
}
