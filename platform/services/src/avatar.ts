import { deflateSync } from "node:zlib";

const SIZE = 96;

function crc32(bytes: Uint8Array): number {
  let crc = ~0;
  for (const byte of bytes) {
    crc ^= byte;
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb88320 : 0);
  }
  return ~crc >>> 0;
}

function chunk(type: string, data: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  frame.writeUInt32BE(crc32(body), 4);
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)]);
}

/** A person's picture as a PNG: a round face in a colour of their own. */
export function drawAvatar(userId: string): Buffer {
  const colour = [...Buffer.from(userId)].reduce((sum, byte) => (sum * 31 + byte) & 0xffffff, 7);
  // Neither too dark for the sidebar nor too light for the white eyes.
  const paint = [colour >> 16, colour >> 8, colour].map((part) => 0x40 + (part & 0x7f));
  const inside = (x: number, y: number, centreX: number, centreY: number, radius: number) =>
    (x - centreX) ** 2 + (y - centreY) ** 2 < radius ** 2;
  const rows: number[] = [];
  for (let y = 0; y < SIZE; y++) {
    rows.push(0);
    for (let x = 0; x < SIZE; x++) {
      const eye = inside(x, y, 34, 40, 6) || inside(x, y, 62, 40, 6);
      const face = inside(x, y, SIZE / 2, SIZE / 2, SIZE / 2);
      rows.push(...(eye ? [255, 255, 255] : paint), face ? 255 : 0);
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(SIZE, 0);
  header.writeUInt32BE(SIZE, 4);
  // Eight bits for each of red, green, blue and opacity.
  header.set([8, 6], 8);
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(Uint8Array.from(rows))),
    chunk("IEND", new Uint8Array()),
  ]);
}
