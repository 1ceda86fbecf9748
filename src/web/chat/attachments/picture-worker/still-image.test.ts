import { expect, it } from "vitest";
import { isStillImage } from "./still-image";

const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
const big = (value: number) => String.fromCharCode(0, 0, value >> 8, value & 255);
const little = (value: number) => String.fromCharCode(value & 255, value >> 8, 0, 0);
const pngPart = (type: string, data = "") => `${big(data.length)}${type}${data}CRC!`;
const png = (...types: string[]) => `\x89PNG\r\n\x1a\n${types.map((type) => pngPart(type, "data")).join("")}`;
const webpPart = (type: string, data: string) => `${type}${little(data.length)}${data}`;
const webp = (parts: string) => `RIFF${little(parts.length + 4)}WEBP${parts}`;
const heic = (...brands: string[]) =>
  `${big(12 + 4 * brands.length)}ftyp${brands[0]}\0\0\0\0${brands.slice(1).join("")}`;

it.each([
  ["a JPEG", "image/jpeg", "", true],
  ["a GIF", "image/gif", "GIF89a", false],
  ["a PNG", "image/png", png("IHDR", "IDAT", "IEND"), true],
  ["an animated PNG", "image/png", png("IHDR", "acTL", "IDAT", "IEND"), false],
  ["a PNG without an end", "image/png", png("IHDR"), false],
  ["a WebP", "image/webp", webp(webpPart("VP8X", "\0\0\0\0") + webpPart("VP8 ", "data")), true],
  ["a WebP with the mark of an animation", "image/webp", webp(webpPart("VP8X", "\x02\0\0\0")), false],
  ["an animated WebP", "image/webp", webp(webpPart("ANIM", "data")), false],
  ["a WebP that is cut off", "image/webp", webp(webpPart("VP8 ", "data")).slice(0, -1), false],
  ["a HEIC photo", "image/heic", heic("mif1", "heic"), true],
  ["a HEIC sequence", "image/heic", heic("heic", "msf1"), false],
])("tells whether %s stands still", (_, type, text, isStill) => {
  expect(isStillImage(bytes(text), type)).toBe(isStill);
});
