// How D-Bus writes values: https://dbus.freedesktop.org/doc/dbus-specification.html#message-protocol-marshaling

const ALIGNMENT: Readonly<Record<string, number>> = {
  y: 1,
  g: 1,
  v: 1,
  n: 2,
  q: 2,
  b: 4,
  i: 4,
  u: 4,
  s: 4,
  o: 4,
  a: 4,
  h: 4,
  x: 8,
  t: 8,
  d: 8,
  "(": 8,
  "{": 8,
};

const alignmentOf = (type: string): number => ALIGNMENT[type.charAt(0)] ?? 1;
const aligned = (position: number, to: number): number => Math.ceil(position / to) * to;

/** Where the complete type that begins at a place ends. */
function endOfType(signature: string, start: number): number {
  const first = signature.charAt(start);
  if (first === "a") return endOfType(signature, start + 1);
  if (first !== "(" && first !== "{") return start + 1;
  let depth = 0;
  let end = start;
  do {
    const character = signature.charAt(end);
    if (character === "(" || character === "{") depth++;
    else if (character === ")" || character === "}") depth--;
    end++;
  } while (depth > 0 && end < signature.length);
  return end;
}

/** The complete types that a signature is made of. */
export function typesOf(signature: string): readonly string[] {
  const types: string[] = [];
  for (let start = 0; start < signature.length; ) {
    const end = endOfType(signature, start);
    types.push(signature.slice(start, end));
    start = end;
  }
  return types;
}

export function createWriter() {
  let bytes = Buffer.alloc(256);
  let length = 0;

  function pad(to: number): void {
    const start = aligned(length, to);
    if (start + 16 > bytes.length) bytes = Buffer.concat([bytes, Buffer.alloc(bytes.length)]);
    length = start;
  }
  function writeNumber(value: number): void {
    pad(4);
    length = bytes.writeUInt32LE(value >>> 0, length);
  }
  function writeText(type: string, value: string): void {
    const text = Buffer.from(`${value}\0`);
    if (type === "g") length = bytes.writeUInt8(text.length - 1, length);
    else writeNumber(text.length - 1);
    while (length + text.length + 16 > bytes.length)
      bytes = Buffer.concat([bytes, Buffer.alloc(bytes.length)]);
    length += text.copy(bytes, length);
  }

  function write(type: string, value: unknown): void {
    pad(alignmentOf(type));
    switch (type.charAt(0)) {
      case "y":
        length = bytes.writeUInt8(Number(value), length);
        return;
      case "u":
      case "i":
      case "b":
        writeNumber(Number(value));
        return;
      case "s":
      case "o":
      case "g":
        writeText(type, String(value));
        return;
      case "a": {
        writeNumber(0);
        const sizeAt = length - 4;
        pad(alignmentOf(type.slice(1)));
        const start = length;
        for (const item of value as readonly unknown[]) write(type.slice(1), item);
        bytes.writeUInt32LE(length - start, sizeAt);
        return;
      }
      case "(":
      case "{": {
        const values = value as readonly unknown[];
        for (const [index, inner] of typesOf(type.slice(1, -1)).entries()) write(inner, values[index]);
        return;
      }
      case "v": {
        const [inner, content] = value as readonly [string, unknown];
        writeText("g", inner);
        write(inner, content);
        return;
      }
      default:
        throw new Error(`D-Bus type ${type} cannot be written`);
    }
  }
  return { write, pad, size: () => length, bytes: () => bytes.subarray(0, length) };
}

export function createReader(bytes: Buffer, start = 0) {
  let position = start;
  const take = (size: number): number => {
    position += size;
    return position - size;
  };

  function readText(size: number): string {
    const from = take(size + 1);
    return bytes.toString("utf8", from, from + size);
  }

  function read(type: string): unknown {
    position = aligned(position, alignmentOf(type));
    switch (type.charAt(0)) {
      case "y":
        return bytes.readUInt8(take(1));
      case "n":
        return bytes.readInt16LE(take(2));
      case "q":
        return bytes.readUInt16LE(take(2));
      case "i":
        return bytes.readInt32LE(take(4));
      case "u":
      case "h":
        return bytes.readUInt32LE(take(4));
      case "b":
        return bytes.readUInt32LE(take(4)) === 1;
      case "x":
        return bytes.readBigInt64LE(take(8));
      case "t":
        return bytes.readBigUInt64LE(take(8));
      case "d":
        return bytes.readDoubleLE(take(8));
      case "s":
      case "o":
        return readText(bytes.readUInt32LE(take(4)));
      case "g":
        return readText(bytes.readUInt8(take(1)));
      case "a": {
        const size = bytes.readUInt32LE(take(4));
        position = aligned(position, alignmentOf(type.slice(1)));
        const end = position + size;
        const items: unknown[] = [];
        while (position < end) items.push(read(type.slice(1)));
        return type.charAt(1) === "{" ? Object.fromEntries(items as [string, unknown][]) : items;
      }
      case "(":
      case "{":
        return typesOf(type.slice(1, -1)).map(read);
      case "v":
        return read(String(read("g")));
      default:
        throw new Error(`D-Bus type ${type} cannot be read`);
    }
  }
  return { read };
}
