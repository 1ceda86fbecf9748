/**
 * Values between the page and the main process. They travel as text, but arrive as a structured clone
 * would bring them: with dates, maps, sets, binary data, errors, and undefined where it stood.
 */
export function toText(value: unknown): string {
  return JSON.stringify(pack(value));
}

export function fromText(text: string): unknown {
  return unpack(JSON.parse(text));
}

/** An object with this one key stands for a value that JSON has no form for. */
const MARK = "$mivo";

type Special =
  | readonly ["undefined"]
  | readonly ["number" | "bigint", string]
  | readonly ["date", number]
  | readonly ["map" | "set" | "object", unknown]
  | readonly ["error", string, string]
  | readonly ["bytes", keyof typeof VIEWS, string];

const VIEWS = {
  ArrayBuffer: (bytes: Uint8Array<ArrayBuffer>) => bytes.buffer,
  DataView: (bytes: Uint8Array<ArrayBuffer>) => new DataView(bytes.buffer),
  Int8Array: (bytes: Uint8Array<ArrayBuffer>) => new Int8Array(bytes.buffer),
  Uint8Array: (bytes: Uint8Array<ArrayBuffer>) => bytes,
  Uint8ClampedArray: (bytes: Uint8Array<ArrayBuffer>) => new Uint8ClampedArray(bytes.buffer),
  Int16Array: (bytes: Uint8Array<ArrayBuffer>) => new Int16Array(bytes.buffer),
  Uint16Array: (bytes: Uint8Array<ArrayBuffer>) => new Uint16Array(bytes.buffer),
  Int32Array: (bytes: Uint8Array<ArrayBuffer>) => new Int32Array(bytes.buffer),
  Uint32Array: (bytes: Uint8Array<ArrayBuffer>) => new Uint32Array(bytes.buffer),
  Float32Array: (bytes: Uint8Array<ArrayBuffer>) => new Float32Array(bytes.buffer),
  Float64Array: (bytes: Uint8Array<ArrayBuffer>) => new Float64Array(bytes.buffer),
  BigInt64Array: (bytes: Uint8Array<ArrayBuffer>) => new BigInt64Array(bytes.buffer),
  BigUint64Array: (bytes: Uint8Array<ArrayBuffer>) => new BigUint64Array(bytes.buffer),
};

const special = (...parts: Special) => ({ [MARK]: parts });

function pack(value: unknown): unknown {
  switch (typeof value) {
    case "undefined":
      return special("undefined");
    case "bigint":
      return special("bigint", String(value));
    case "number":
      return Number.isFinite(value) && !Object.is(value, -0)
        ? value
        : special("number", Object.is(value, -0) ? "-0" : String(value));
    case "function":
    case "symbol":
      throw new TypeError(`A ${typeof value} cannot go between the page and the main process`);
    case "object":
      return value === null ? null : packObject(value);
    default:
      return value;
  }
}

function packObject(value: object): unknown {
  if (Array.isArray(value)) return value.map(pack);
  if (value instanceof Date) return special("date", value.getTime());
  if (value instanceof Map) return special("map", [...value].map(pack));
  if (value instanceof Set) return special("set", [...value].map(pack));
  if (value instanceof Error) return special("error", value.name, value.message);
  if (value instanceof ArrayBuffer) return special("bytes", "ArrayBuffer", toBase64(new Uint8Array(value)));
  if (ArrayBuffer.isView(value)) {
    const name = Object.prototype.toString.call(value).slice(8, -1) as keyof typeof VIEWS;
    return special("bytes", name, toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)));
  }
  const entries = Object.entries(value).map(([key, item]) => [key, pack(item)] as const);
  const packed = Object.fromEntries(entries);
  return MARK in packed ? special("object", entries) : packed;
}

function unpack(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(unpack);
  if (MARK in value) return unpackSpecial(value[MARK] as Special);
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, unpack(item)]));
}

function unpackSpecial(parts: Special): unknown {
  switch (parts[0]) {
    case "undefined":
      return undefined;
    case "number":
      return Number(parts[1]);
    case "bigint":
      return BigInt(parts[1]);
    case "date":
      return new Date(parts[1]);
    case "map":
      return new Map(unpack(parts[1]) as [unknown, unknown][]);
    case "set":
      return new Set(unpack(parts[1]) as unknown[]);
    case "object":
      return Object.fromEntries(unpack(parts[1]) as [string, unknown][]);
    case "error":
      return Object.assign(new Error(parts[2]), { name: parts[1] });
    case "bytes":
      return VIEWS[parts[1]](fromBase64(parts[2]));
  }
}

export function toBase64(bytes: Uint8Array): string {
  let text = "";
  // In slices: a call takes only so many arguments.
  for (let at = 0; at < bytes.length; at += 0x8000)
    text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}

function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}
