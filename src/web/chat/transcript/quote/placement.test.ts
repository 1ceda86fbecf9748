import { expect, it } from "vitest";
import { placeBesideLines } from "./placement";

const line = (left: number, top: number, right: number) => ({ left, top, right, bottom: top + 20 });
const bounds = { minX: 8, maxX: 300, minY: 8, maxY: 400 };
const chip = { left: 200, top: 90, right: 280, bottom: 130 };

it.each([
  ["right of them", [line(20, 100, 150)], null, { x: 158, y: 100 }],
  ["left of them where they reach the edge", [line(150, 100, 390)], null, { x: 42, y: 100 }],
  ["past the chip that is in the way", [line(20, 100, 150)], chip, { x: 280, y: 100 }],
  ["nowhere when they fill the width", [line(20, 0, 390), line(20, 20, 390)], null, null],
])("finds room beside the lines: %s", (_, lines, jumpChip, place) => {
  expect(placeBesideLines(lines, 100, 100, 20, bounds, 8, jumpChip)).toEqual(place);
});
