import { readFileSync } from "node:fs";
import { deflateSync } from "node:zlib";
import type { HostImage, HostImages, Size } from "../../../../src/main/host";
import type { ExtensionApi } from "../browser/extension-messages";

export interface Images extends HostImages {
  fromPng(png: Buffer): HostImage;
}

const PNG_START = Buffer.from("89504e470d0a1a0a", "hex");

/** Pictures are kept as PNG; Chromium does the scaling and the other forms when somebody wants the bytes. */
export function createImages(encode: ExtensionApi["encodeImage"]): Images {
  const image = (png: Buffer, size: Size): HostImage => {
    const encoded = async (type: "image/png" | "image/jpeg", quality: number) =>
      Buffer.from(await encode(png.toString("base64"), size, type, quality), "base64");
    return {
      isEmpty: () => png.length === 0,
      size: () => size,
      resize: (next) => image(png, next),
      toJpeg: (quality) => encoded("image/jpeg", quality / 100),
      toPng: () => encoded("image/png", 1),
    };
  };
  const empty = () => image(Buffer.alloc(0), { width: 0, height: 0 });

  const fromPng = (png: Buffer) =>
    png.subarray(0, 8).equals(PNG_START)
      ? image(png, { width: png.readUInt32BE(16), height: png.readUInt32BE(20) })
      : empty();

  return {
    empty,
    fromPng,
    fromFile(path) {
      try {
        return fromPng(readFileSync(path));
      } catch {
        return empty();
      }
    },
    fromBitmap: (pixels, size) => image(toPng(pixels, size), size),
    // Nothing is drawn here at another scale: the finest version serves for all.
    fromScales: (images) =>
      images.toSorted((a, b) => b.scale - a.scale).find((entry) => !entry.image.isEmpty())?.image ?? empty(),
  };
}

function toPng(pixels: Uint8Array, { width, height }: Size): Buffer {
  const rows = Buffer.alloc((width * 4 + 1) * height);
  for (let row = 0, from = 0, to = 0; row < height; row += 1) {
    // Each row starts with the number of its filter: none.
    to += 1;
    for (let column = 0; column < width; column += 1, from += 4, to += 4) {
      rows[to] = pixels[from + 2] ?? 0;
      rows[to + 1] = pixels[from + 1] ?? 0;
      rows[to + 2] = pixels[from] ?? 0;
      rows[to + 3] = pixels[from + 3] ?? 0;
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // 8 bits a channel, colour with alpha.
  header.set([8, 6], 8);
  return Buffer.concat([
    PNG_START,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(rows)),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

function chunk(name: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(name, "latin1"), data]);
  const frame = Buffer.alloc(body.length + 8);
  frame.writeUInt32BE(data.length, 0);
  body.copy(frame, 4);
  frame.writeUInt32BE(checksum(body), body.length + 4);
  return frame;
}

/** The cyclic redundancy check that PNG asks for. */
function checksum(bytes: Buffer): number {
  let value = 0xffffffff;
  for (const byte of bytes) {
    value ^= byte;
    for (let bit = 0; bit < 8; bit += 1) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
  }
  return ~value >>> 0;
}
