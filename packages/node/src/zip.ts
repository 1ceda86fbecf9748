/*
 * Takes one file out of a ZIP archive held in memory. The record at the archive's end leads to the
 * directory, whose entries are walked until the path matches, and that entry leads to the packed
 * bytes. The caller judges the declared size before anything is unpacked, and the result must have
 * exactly that size; otherwise an error is thrown.
 */
import { inflateRawSync } from "node:zlib";

const ZIP_END = { signature: 0x06054b50, bytes: 22 };
const ZIP_ENTRY = { signature: 0x02014b50, bytes: 46 };
const ZIP_LOCAL = { signature: 0x04034b50, bytes: 30 };
const STORED = 0;
const DEFLATED = 8;

/** What one file of an archive holds, if it has a size that fits. */
export function extractZipEntry(zip: Buffer, path: string, fits: (size: number) => boolean): Buffer {
  // The end record must be the last 22 bytes, so an archive with a trailing comment is refused.
  const end = zip.length - ZIP_END.bytes;
  if (end < 0 || zip.readUInt32LE(end) !== ZIP_END.signature) throw new Error("Invalid ZIP archive");
  const count = zip.readUInt16LE(end + 10);
  let at = zip.readUInt32LE(end + 16);
  // The second condition keeps header reads in front of the end record, even if the count promises
  // more entries than there are.
  for (let index = 0; index < count && at + ZIP_ENTRY.bytes <= end; index += 1) {
    if (zip.readUInt32LE(at) !== ZIP_ENTRY.signature) break;
    const nameBytes = zip.readUInt16LE(at + 28);
    const nameStart = at + ZIP_ENTRY.bytes;
    if (zip.toString("utf8", nameStart, nameStart + nameBytes) === path) {
      const content = zipContent(zip, at, fits);
      if (!content) break;
      return content;
    }
    // The name is followed by an extra field and a comment, whose lengths stand at 30 and 32.
    at = nameStart + nameBytes + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  }
  throw new Error("File missing from ZIP archive");
}

/** What the entry at this place of the directory holds; null when it is not what was expected. */
function zipContent(zip: Buffer, entry: number, fits: (size: number) => boolean): Buffer | null {
  const method = zip.readUInt16LE(entry + 10);
  const packedSize = zip.readUInt32LE(entry + 20);
  const size = zip.readUInt32LE(entry + 24);
  const local = zip.readUInt32LE(entry + 42);
  // The bounds check comes before the signature is read, so a wild offset gives null and not a
  // range error.
  if (!fits(size) || local + ZIP_LOCAL.bytes > entry || zip.readUInt32LE(local) !== ZIP_LOCAL.signature)
    return null;
  // The local header has its own name and extra lengths, and its extra field may differ from the
  // directory's.
  const start = local + ZIP_LOCAL.bytes + zip.readUInt16LE(local + 26) + zip.readUInt16LE(local + 28);
  if (start + packedSize > entry) return null;
  const packed = zip.subarray(start, start + packedSize);
  if (method === STORED) return packedSize === size ? packed : null;
  if (method !== DEFLATED) return null;
  // zlib accepts no limit of 0, so an empty file gets a limit of 1 and the length check below
  // catches a stray byte. Output beyond the limit throws.
  const content = inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });
  return content.length === size ? content : null;
}
