const BLOCK = 512;
const NAME_BYTES = 100;

/** Where a long path is cut for the two fields that hold it; 0 for a short one. */
function prefixLength(path: string): number {
  if (Buffer.byteLength(path) <= NAME_BYTES) return 0;
  for (let at = path.indexOf("/"); at >= 0; at = path.indexOf("/", at + 1))
    if (Buffer.byteLength(path.slice(at + 1)) <= NAME_BYTES) return at;
  throw new Error(`A tar archive cannot hold the path ${path}`);
}

export interface TarFile {
  readonly path: string;
  readonly content: Buffer;
}

function tarEntry({ path, content }: TarFile): Buffer {
  const header = Buffer.alloc(BLOCK);
  const octal = (value: number, length: number) => `${value.toString(8).padStart(length - 1, "0")}\0`;
  const cut = prefixLength(path);
  header.write(cut === 0 ? path : path.slice(cut + 1), 0);
  header.write(octal(0o644, 8), 100);
  header.write(octal(0, 8), 108);
  header.write(octal(0, 8), 116);
  header.write(octal(content.length, 12), 124);
  header.write(octal(0, 12), 136);
  header.write("        0", 148);
  header.write("ustar\x0000", 257);
  header.write(path.slice(0, cut), 345);
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${sum.toString(8).padStart(6, "0")}\0 `, 148);
  return Buffer.concat([header, content, Buffer.alloc((BLOCK - (content.length % BLOCK)) % BLOCK)]);
}

export const packTar = (files: readonly TarFile[]): Buffer =>
  Buffer.concat([...files.map(tarEntry), Buffer.alloc(2 * BLOCK)]);

/** The files of an archive; fails on what is none, or holds links and the like. */
export function unpackTar(archive: Buffer): readonly TarFile[] {
  const files: TarFile[] = [];
  for (let at = 0; at + BLOCK <= archive.length && archive[at] !== 0; ) {
    const header = archive.subarray(at, at + BLOCK);
    const text = (start: number, length: number) =>
      header.toString("utf8", start, start + length).replace(/\0.*$/s, "");
    const size = Number.parseInt(text(124, 12), 8);
    const end = at + BLOCK + size;
    if (!/^ustar/.test(text(257, 6)) || !(end <= archive.length)) throw new Error("This is no tar archive");
    const type = text(156, 1) || "0";
    const path = [text(345, 155), text(0, NAME_BYTES)].filter(Boolean).join("/");
    if (type === "0") files.push({ path, content: archive.subarray(at + BLOCK, end) });
    else if (type !== "5") throw new Error(`${path} is no plain file`);
    at += BLOCK + Math.ceil(size / BLOCK) * BLOCK;
  }
  return files;
}
