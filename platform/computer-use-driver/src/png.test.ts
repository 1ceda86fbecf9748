import sharp from "sharp";
import { expect, it } from "vitest";
import { encodePng, shrink } from "./png";

const SIZE = { width: 4, height: 2 };
/** Blue, green, red and nothing for each pixel. */
const PIXELS = Buffer.from([0, 80, 200, 255].flatMap((red) => [10, 20, red, 0]).concat(Array(16).fill(0)));

const read = (png: Buffer) => sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true });

it("writes pictures larger and smaller", async () => {
  const { data, info } = await read(encodePng(SIZE, PIXELS, 2));
  expect([info.width, info.height, ...data.subarray(0, 9)]).toEqual([8, 4, 0, 20, 10, 0, 20, 10, 80, 20, 10]);
  const { pixels, ...size } = shrink(SIZE, PIXELS, 2);
  const small = await read(encodePng(size, pixels));
  expect([size.width, size.height, ...small.data]).toEqual([2, 1, 20, 10, 5, 113, 10, 5]);
});
