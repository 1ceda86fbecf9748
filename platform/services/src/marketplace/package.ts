import { createHash } from "node:crypto";
import { gunzipSync, gzipSync } from "node:zlib";
import type { ItemKind, Version } from "@mivo/shared/marketplace/contract";
import { packTar, type TarFile, unpackTar } from "../tar";

const MAX_UNPACKED_BYTES = 16 * 1024 * 1024;
const MAX_FILE_BYTES = 1024 * 1024;
const MAX_FILES = 127;
const MANIFEST = "manifest.json";
const INSTRUCTIONS: Readonly<Record<ItemKind, string>> = { coworker: "AGENTS.md", skill: "SKILL.md" };

export const digestOf = (content: Uint8Array | string) => createHash("sha256").update(content).digest("hex");

/** What a version tells of its archive. */
export type PackageFacts = Pick<Version, "sha256" | "archive_bytes" | "uncompressed_bytes" | "manifest">;

const manifestOf = (files: readonly TarFile[]): Version["manifest"] => ({
  contract_version: 1,
  files: files.map(({ path, content }) => ({ path, bytes: content.length, sha256: digestOf(content) })),
});

/** Packs files as the marketplace hands them out: behind a manifest that lists them. */
export function packItem(texts: Readonly<Record<string, string>>): Buffer {
  const files = Object.entries(texts).map(([path, text]) => ({ path, content: Buffer.from(text) }));
  const manifest = { path: MANIFEST, content: Buffer.from(JSON.stringify(manifestOf(files), null, 2)) };
  return gzipSync(packTar([manifest, ...files]), { level: 9 });
}

/** Why a package cannot be published. */
export class PackageFault extends Error {}

const isPlainPath = (path: string) =>
  !path.startsWith("/") && !path.includes("\\") && path.split("/").every((part) => !/^\.{0,2}$/.test(part));

/** Reads a package; fails with a `PackageFault` on one that nobody should install. */
export function inspectPackage(archive: Buffer, kind: ItemKind): PackageFacts {
  const files = unpack(archive).filter(({ path }) => path !== MANIFEST);
  const paths = new Set(files.map(({ path }) => path));
  const uncompressed_bytes = files.reduce((sum, { content }) => sum + content.length, 0);
  if (paths.size !== files.length || files.length > MAX_FILES) throw new PackageFault("Too many files");
  if (uncompressed_bytes > MAX_UNPACKED_BYTES || files.some(({ content }) => content.length > MAX_FILE_BYTES))
    throw new PackageFault("The files are too large");
  if (!files.every(({ path }) => isPlainPath(path)))
    throw new PackageFault("A file lies outside the package");
  for (const needed of ["LICENSE", INSTRUCTIONS[kind]])
    if (!paths.has(needed)) throw new PackageFault(`${needed} is missing`);
  return {
    ...{ sha256: digestOf(archive), archive_bytes: archive.length, uncompressed_bytes },
    manifest: manifestOf(files),
  };
}

function unpack(archive: Buffer): readonly TarFile[] {
  try {
    // Each file's header and filling come on top.
    const maxOutputLength = MAX_UNPACKED_BYTES + (MAX_FILES + 2) * 1024;
    return unpackTar(gunzipSync(archive, { maxOutputLength }));
  } catch (cause) {
    throw new PackageFault("The archive cannot be read", { cause });
  }
}
