/** Headers take one, contents as many as they need. */
export const TAR_BLOCK = 512;
const NAME_BYTES = 100;
const PREFIX_BYTES = 155;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

export interface TarFile {
  readonly path: string;
  readonly content: Uint8Array;
}

/** A path in the two fields that hold it; null for one that is too long for them. */
function splitPath(path: string): readonly [prefix: string, name: string] | null {
  const fits = (text: string, bytes: number) => encoder.encode(text).length <= bytes;
  if (fits(path, NAME_BYTES)) return ["", path];
  for (let at = path.indexOf("/"); at >= 0; at = path.indexOf("/", at + 1)) {
    const [prefix, name] = [path.slice(0, at), path.slice(at + 1)];
    if (fits(name, NAME_BYTES)) return fits(prefix, PREFIX_BYTES) ? [prefix, name] : null;
  }
  return null;
}

export const fitsTar = (path: string): boolean => splitPath(path) !== null;

/** How much room a file takes behind its header. */
export const tarRoom = (bytes: number) => Math.ceil(bytes / TAR_BLOCK) * TAR_BLOCK;

/** The same files in the same order always give the same bytes. */
export function packTar(files: readonly TarFile[]): Uint8Array<ArrayBuffer> {
  const length = files.reduce((sum, { content }) => sum + TAR_BLOCK + tarRoom(content.length), 2 * TAR_BLOCK);
  const archive = new Uint8Array(length);
  let at = 0;
  for (const { path, content } of files) {
    const parts = splitPath(path);
    if (!parts) throw new Error(`A tar archive cannot hold the path ${path}`);
    const header = archive.subarray(at, at + TAR_BLOCK);
    const write = (text: string, start: number) => header.set(encoder.encode(text), start);
    const octal = (value: number, digits: number) => `${value.toString(8).padStart(digits, "0")}\0`;
    write(parts[1], 0);
    write(octal(0o644, 7), 100);
    write(octal(0, 7), 108);
    write(octal(0, 7), 116);
    write(octal(content.length, 11), 124);
    write(octal(0, 11), 136);
    write("        0", 148);
    write("ustar\x0000", 257);
    write(parts[0], 345);
    const sum = header.reduce((total, byte) => total + byte, 0);
    write(`${octal(sum, 6)} `, 148);
    archive.set(content, at + TAR_BLOCK);
    at += TAR_BLOCK + tarRoom(content.length);
  }
  return archive;
}

interface TarHeader {
  /** The prefix and the name make the path. */
  readonly prefix: string;
  readonly name: string;
  /** NaN where none can be read. */
  readonly size: number;
  /** Links and the like are "other". */
  readonly kind: "file" | "folder" | "other";
  /** Whether it is in the form that all present programs write. */
  readonly isUstar: boolean;
}

const KINDS: Readonly<Record<string, TarHeader["kind"]>> = { "": "file", "0": "file", "5": "folder" };

/** What the block before each file says of it. */
export function readTarHeader(header: Uint8Array): TarHeader {
  const text = (start: number, length: number) =>
    decoder.decode(header.subarray(start, start + length)).replace(/\0.*$/s, "");
  const digits = text(124, 12).trim();
  return {
    prefix: text(345, PREFIX_BYTES),
    name: text(0, NAME_BYTES),
    size: /^[0-7]+$/.test(digits) ? Number.parseInt(digits, 8) : Number.NaN,
    kind: KINDS[text(156, 1)] ?? "other",
    isUstar: text(257, 6).startsWith("ustar"),
  };
}

/** The files of an archive; fails on what is none, or holds links and the like. */
export function unpackTar(archive: Uint8Array): readonly TarFile[] {
  const files: TarFile[] = [];
  for (let at = 0; at + TAR_BLOCK <= archive.length && archive[at] !== 0; ) {
    const { prefix, name, size, kind, isUstar } = readTarHeader(archive.subarray(at, at + TAR_BLOCK));
    const end = at + TAR_BLOCK + size;
    if (!isUstar || !(end <= archive.length)) throw new Error("This is no tar archive");
    const path = prefix === "" ? name : `${prefix}/${name}`;
    if (kind === "file") files.push({ path, content: archive.subarray(at + TAR_BLOCK, end) });
    else if (kind === "other") throw new Error(`${path} is no plain file`);
    at += TAR_BLOCK + tarRoom(size);
  }
  return files;
}
