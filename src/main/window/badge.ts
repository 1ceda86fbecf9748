import { formatMessage } from "@mivo/shared/i18n/message-format";
import type { ShellLabels } from "../app/messages";
import type { HostImage } from "../host";

export interface BadgeServices {
  readonly platform: NodeJS.Platform;
  readonly setBadgeCount: (count: number) => void;
  readonly setOverlayIcon: (image: HostImage | null, description: string) => void;
  readonly overlay: (count: number) => HostImage;
  readonly labels: () => Pick<ShellLabels, "badge" | "locale">;
}

/** Shows how many things wait for the person: on the dock or launcher icon, on Windows over the taskbar's. */
export function applyBadgeCount(badge: BadgeServices, count: number): void {
  if (badge.platform !== "win32") badge.setBadgeCount(count);
  else if (count === 0) badge.setOverlayIcon(null, "");
  else {
    const { badge: template, locale } = badge.labels();
    badge.setOverlayIcon(badge.overlay(count), formatMessage(template, { count }, locale));
  }
}

export const BADGE_SIZE = 16;
const GLYPH_WIDTH = 6;
const GLYPH_HEIGHT = 8;
/** Blue, green, red. */
const DISC_COLOR = [36, 165, 245] as const;
const TEXT_COLOR = [15, 15, 15] as const;

const BADGE_GLYPHS: Readonly<Record<string, readonly string[]>> = {
  1: ["..##..", ".###..", "####..", "..##..", "..##..", "..##..", "..##..", "######"],
  2: [".####.", "##..##", "....##", "...##.", "..##..", ".##...", "##....", "######"],
  3: [".####.", "##..##", "....##", "..###.", "....##", "....##", "##..##", ".####."],
  4: ["...##.", "..###.", ".####.", "##.##.", "######", "...##.", "...##.", "...##."],
  5: ["######", "##....", "##....", "#####.", "....##", "....##", "##..##", ".####."],
  6: [".####.", "##....", "##....", "#####.", "##..##", "##..##", "##..##", ".####."],
  7: ["######", "....##", "...##.", "...##.", "..##..", "..##..", ".##...", ".##..."],
  8: [".####.", "##..##", "##..##", ".####.", "##..##", "##..##", "##..##", ".####."],
  9: [".####.", "##..##", "##..##", "##..##", ".#####", "....##", "....##", ".####."],
  "+": ["......", "..##..", "..##..", "######", "######", "..##..", "..##..", "......"],
};

/** The count in a disc, 4 bytes a pixel: blue, green, red, alpha. */
export function drawBadgeBitmap(count: number): Uint8Array {
  const pixels = new Uint8Array(BADGE_SIZE * BADGE_SIZE * 4);
  const paint = (column: number, row: number, bytes: readonly number[]) =>
    pixels.set(bytes, (row * BADGE_SIZE + column) * 4);

  const center = (BADGE_SIZE - 1) / 2;
  for (let row = 0; row < BADGE_SIZE; row += 1) {
    for (let column = 0; column < BADGE_SIZE; column += 1) {
      const distance = Math.hypot(column - center, row - center);
      const coverage = Math.min(1, Math.max(0, BADGE_SIZE / 2 - distance + 0.5));
      paint(column, row, [...DISC_COLOR, Math.round(255 * coverage)]);
    }
  }

  const text = count > 9 ? "9+" : String(count);
  const step = GLYPH_WIDTH + 1;
  const left = Math.floor((BADGE_SIZE - (text.length * step - 1)) / 2);
  const top = (BADGE_SIZE - GLYPH_HEIGHT) / 2;
  [...text].forEach((character, index) => {
    BADGE_GLYPHS[character]?.forEach((line, row) => {
      [...line].forEach((dot, column) => {
        if (dot === "#") paint(left + index * step + column, top + row, TEXT_COLOR);
      });
    });
  });
  return pixels;
}
