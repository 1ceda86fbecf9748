import { expect, it } from "vitest";
import { shellLabels } from "../app/messages";
import type { HostImage } from "../host";
import { applyBadgeCount, drawBadgeBitmap } from "./badge";

/** The dark dots of the text, a line each. */
function textOf(pixels: Uint8Array): readonly string[] {
  const rows = Array.from({ length: 16 }, (_, row) =>
    Array.from({ length: 16 }, (_, column) => (pixels[(row * 16 + column) * 4] === 15 ? "#" : ".")).join(""),
  );
  return rows.filter((row) => row.includes("#"));
}

it("draws the count in the middle of a round disc", () => {
  expect(textOf(drawBadgeBitmap(7))).toEqual([
    ".....######.....",
    ".........##.....",
    "........##......",
    "........##......",
    ".......##.......",
    ".......##.......",
    "......##........",
    "......##........",
  ]);
  expect(textOf(drawBadgeBitmap(10))).toEqual(textOf(drawBadgeBitmap(99)));
  expect(textOf(drawBadgeBitmap(10))[3]).toBe(".##..##.######..");
  const pixels = drawBadgeBitmap(1);
  expect([...pixels.slice(0, 4)]).toEqual([36, 165, 245, 0]);
  expect([...pixels.slice(8 * 4, 8 * 4 + 4)]).toEqual([36, 165, 245, 251]);
});

it("counts on the launcher, and on Windows over the taskbar icon in the person's language", () => {
  const shown: unknown[] = [];
  const badge = (platform: NodeJS.Platform) => ({
    platform,
    setBadgeCount: (count: number) => shown.push(count),
    setOverlayIcon: (image: unknown, description: string) => shown.push([image, description]),
    overlay: (count: number) => `disc ${count}` as unknown as HostImage,
    labels: () => shellLabels("en"),
  });
  applyBadgeCount(badge("darwin"), 12);
  applyBadgeCount(badge("win32"), 3);
  applyBadgeCount(badge("win32"), 0);
  expect(shown).toEqual([12, ["disc 3", "3 things need your OK"], [null, ""]]);
});
