import { gunzipSync } from "node:zlib";
import { extractZipEntry } from "@mivo/node/zip";
import { readTarHeader, TAR_BLOCK, tarRoom } from "@mivo/shared/values/tar";

// Takes one program out of an archive. Nothing else in it is ever written.

/** What an archive may hold besides the program. */
const OTHER_BYTES = 3 * 1024 * 1024;
/** The most that is unpacked while nobody knows the program's size. */
const UNKNOWN_SIZE_LIMIT = 64 * 1024 * 1024;

export type ArchiveFormat = "tar" | "zip";

export function extractVoiceExecutable(
  archive: Buffer,
  format: ArchiveFormat,
  path: string,
  size?: number,
): Buffer {
  if (format === "tar") return extractTarEntry(archive, path, size);
  return extractZipEntry(archive, path, (found) =>
    size === undefined ? found <= UNKNOWN_SIZE_LIMIT : found === size,
  );
}

function extractTarEntry(archive: Buffer, path: string, expected?: number): Buffer {
  const maxOutputLength = expected === undefined ? UNKNOWN_SIZE_LIMIT : expected + OTHER_BYTES;
  const tar = gunzipSync(archive, { maxOutputLength });
  for (let at = 0; at + TAR_BLOCK <= tar.length; ) {
    const { name, prefix, size, kind } = readTarHeader(tar.subarray(at, at + TAR_BLOCK));
    const start = at + TAR_BLOCK;
    const fits = start + size <= tar.length;
    if (name === "" || !fits) break;
    if (name === path) {
      const isExpected = size === (expected ?? size) && tar.length <= size + OTHER_BYTES;
      if (kind !== "file" || prefix !== "" || !isExpected) break;
      return tar.subarray(start, start + size);
    }
    at = start + tarRoom(size);
  }
  throw new Error("Pinned voice executable missing from tar archive");
}
