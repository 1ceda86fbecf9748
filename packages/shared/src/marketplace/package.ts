import { fitsTar, type TarFile, unpackTar } from "../values/tar";
import { FILE_BYTES, VERSION_BYTES, VERSION_FILES, type Version } from "./contract";
import type { ItemKind } from "./items";

// A version travels as one package: a tar archive, compressed with gzip, that holds a manifest and the files
// which it lists. Compressing and digests are up to the half that packs.

export const MANIFEST_FILE = "manifest.json";
const INSTRUCTION_FILES: Readonly<Record<ItemKind, string>> = { coworker: "AGENTS.md", skill: "SKILL.md" };
const MANIFEST_BYTES = 256 * 1024;

/** The largest package once it is uncompressed: headers and filling come on top of the files. */
export const UNCOMPRESSED_PACKAGE_BYTES = VERSION_BYTES + MANIFEST_BYTES + (VERSION_FILES + 2) * 1024;

/** Why files cannot be published or installed. */
export class PackageFault extends Error {
  readonly reason: "package_content" | "value_too_large";
  /** The file that is to blame; undefined when one is missing. */
  readonly path: string | undefined;

  constructor(reason: PackageFault["reason"], message: string, path?: string) {
    super(message);
    this.reason = reason;
    this.path = path;
  }
}

/** Names a file below the folder it is unpacked to, on every system. */
const isPlainPath = (path: string) =>
  !/[\\:\u0000-\u001f]/.test(path) && path.split("/").every((part) => !/^\.{0,2}$/.test(part));

/** What holds for the files of every package, the manifest aside. */
export function checkFiles(files: readonly TarFile[]): void {
  if (files.length > VERSION_FILES) throw new PackageFault("value_too_large", "Too many files");
  const paths = new Set<string>();
  let bytes = 0;
  for (const { path, content } of files) {
    if (!isPlainPath(path))
      throw new PackageFault("package_content", "A file lies outside the package", path);
    if (!fitsTar(path)) throw new PackageFault("package_content", "A path is too long", path);
    if (paths.has(path)) throw new PackageFault("package_content", "A file is there twice", path);
    paths.add(path);
    bytes += content.length;
    if (content.length > FILE_BYTES || bytes > VERSION_BYTES)
      throw new PackageFault("value_too_large", "The files are too large", path);
  }
}

/** What every package has to hold, whatever else is in it. */
export function requireFiles(
  files: readonly { readonly path: string }[],
  kind: ItemKind,
  notices: readonly { readonly path: string }[] = [],
): void {
  const paths = new Set(files.map(({ path }) => path));
  for (const needed of ["LICENSE", INSTRUCTION_FILES[kind], ...notices.map(({ path }) => path)])
    if (!paths.has(needed)) throw new PackageFault("package_content", `${needed} is missing`);
}

export const manifestOf = (
  files: readonly TarFile[],
  digestOf: (content: Uint8Array) => string,
): Version["manifest"] => ({
  contract_version: 1,
  files: files.map(({ path, content }) => ({ path, bytes: content.length, sha256: digestOf(content) })),
});

/** The files of a package, its manifest first. */
export function withManifest(
  files: readonly TarFile[],
  digestOf: (content: Uint8Array) => string,
): readonly TarFile[] {
  const manifest = JSON.stringify(manifestOf(files, digestOf), null, 2);
  return [{ path: MANIFEST_FILE, content: new TextEncoder().encode(manifest) }, ...files];
}

/** Reads an uncompressed package. Fails with a `PackageFault` on one that nobody should install. */
export function unpackPackage(tar: Uint8Array): readonly TarFile[] {
  let files: readonly TarFile[];
  try {
    files = unpackTar(tar);
  } catch {
    throw new PackageFault("package_content", "The archive cannot be read");
  }
  checkFiles(files.filter(({ path }) => path !== MANIFEST_FILE));
  return files;
}
