import { gunzipSync, gzipSync } from "node:zlib";
import { digestOf } from "@mivo/node/digest";
import type { Version } from "@mivo/shared/marketplace/contract";
import type { ItemKind } from "@mivo/shared/marketplace/items";
import {
  MANIFEST_FILE,
  manifestOf,
  PackageFault,
  requireFiles,
  UNCOMPRESSED_PACKAGE_BYTES,
  unpackPackage,
  withManifest,
} from "@mivo/shared/marketplace/package";
import { packTar } from "@mivo/shared/values/tar";

/** What a version tells of its archive. */
type PackageFacts = Pick<Version, "sha256" | "archive_bytes" | "uncompressed_bytes" | "manifest">;

/** Packs files as the marketplace hands them out: behind a manifest that lists them. */
export function packItem(texts: Readonly<Record<string, string>>): Buffer {
  const files = Object.entries(texts).map(([path, text]) => ({ path, content: Buffer.from(text) }));
  return gzipSync(packTar(withManifest(files, digestOf)), { level: 9 });
}

/** Reads a package; fails with a `PackageFault` on one that nobody should install. */
export function inspectPackage(archive: Buffer, kind: ItemKind): PackageFacts {
  const files = unpackPackage(uncompress(archive)).filter(({ path }) => path !== MANIFEST_FILE);
  requireFiles(files, kind);
  return {
    sha256: digestOf(archive),
    archive_bytes: archive.length,
    uncompressed_bytes: files.reduce((sum, { content }) => sum + content.length, 0),
    manifest: manifestOf(files, digestOf),
  };
}

function uncompress(archive: Buffer): Buffer {
  try {
    return gunzipSync(archive, { maxOutputLength: UNCOMPRESSED_PACKAGE_BYTES });
  } catch {
    throw new PackageFault("package_content", "The archive cannot be read");
  }
}
