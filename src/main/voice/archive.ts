import { gunzipSync, inflateRawSync } from "node:zlib";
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
  return format === "zip" ? extractZipEntry(archive, path, size) : extractTarEntry(archive, path, size);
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

const ZIP_END = { signature: 0x06054b50, bytes: 22 };
const ZIP_ENTRY = { signature: 0x02014b50, bytes: 46 };
const ZIP_LOCAL = { signature: 0x04034b50, bytes: 30 };
const STORED = 0;
const DEFLATED = 8;

export function extractZipEntry(zip: Buffer, path: string, expected?: number): Buffer {
  const end = zip.length - ZIP_END.bytes;
  if (end < 0 || zip.readUInt32LE(end) !== ZIP_END.signature) throw new Error("Invalid voice ZIP");
  const count = zip.readUInt16LE(end + 10);
  let at = zip.readUInt32LE(end + 16);
  for (let index = 0; index < count && at + ZIP_ENTRY.bytes <= end; index += 1) {
    if (zip.readUInt32LE(at) !== ZIP_ENTRY.signature) break;
    const nameBytes = zip.readUInt16LE(at + 28);
    const nameStart = at + ZIP_ENTRY.bytes;
    if (zip.toString("utf8", nameStart, nameStart + nameBytes) === path) {
      const content = zipContent(zip, at, expected);
      if (!content) break;
      return content;
    }
    at = nameStart + nameBytes + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  }
  throw new Error("Pinned voice executable missing from ZIP archive");
}

/** What the entry at this place of the directory holds; null when it is not what was expected. */
function zipContent(zip: Buffer, entry: number, expected?: number): Buffer | null {
  const method = zip.readUInt16LE(entry + 10);
  const packedSize = zip.readUInt32LE(entry + 20);
  const size = zip.readUInt32LE(entry + 24);
  const local = zip.readUInt32LE(entry + 42);
  const isExpected = expected === undefined ? size <= UNKNOWN_SIZE_LIMIT : size === expected;
  if (!isExpected || local + ZIP_LOCAL.bytes > entry || zip.readUInt32LE(local) !== ZIP_LOCAL.signature)
    return null;
  const start = local + ZIP_LOCAL.bytes + zip.readUInt16LE(local + 26) + zip.readUInt16LE(local + 28);
  if (start + packedSize > entry) return null;
  const packed = zip.subarray(start, start + packedSize);
  if (method === STORED) return packedSize === size ? packed : null;
  if (method !== DEFLATED) return null;
  const content = inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });
  return content.length === size ? content : null;
}
