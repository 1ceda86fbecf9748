/*
 * Draws the objects and surfaces around the characters. Each object is drawn around or upon its
 * own origin, and the scenes move, turn and scale it from there. The colours come almost entirely
 * from the theme, so these shapes change with it while the characters keep theirs.
 */
import { box, form, joined, limb, line, oval, placed, type Shape } from "./drawing";
import { PALETTE, THINGS } from "./palette";

export const floor = (x: number, y: number, reach: number): Shape => ({
  d: oval(x, y, reach, 7),
  fill: THINGS.floor,
});

/** Something to look over or to work at. */
export const ledge = (x: number, y: number, width: number): Shape =>
  joined(form(box(x, y, width, 16, 8), THINGS.floor));

/**
 * The base reaches from 6 above the origin to 4 below it. Both laptops make it 20 wider than the
 * lid, so it juts out by 10 on each side.
 */
const laptopBase = (width: number): Shape => joined(form(box(-width / 2, -6, width, 10, 5), THINGS.shell));

/** Its screen towards us, with a drawing around the screen's middle. It stands on the origin. */
export const laptop = (onScreen: Shape): Shape => ({
  shapes: [
    joined(form(box(-47, -68, 94, 68, 7), THINGS.shell)),
    {
      "data-theme": "dark",
      transform: "translate(0 -37)",
      shapes: [{ d: box(-40, -24.5, 80, 49, 3), fill: THINGS.screen }, onScreen],
    },
    laptopBase(114),
  ],
});

/**
 * The pad and the four toes are separate outlines in one path, so a single fill colours them all.
 */
const PAW_PRINT = [
  "M0 -1C6 -1 10 4 8 8C6 11 3 9 0 9C-3 9 -6 11 -8 8C-10 4 -6 -1 0 -1Z",
  oval(-10, -3, 2.9, 3.6),
  oval(-3.8, -8, 2.9, 3.8),
  oval(3.8, -8, 2.9, 3.8),
  oval(10, -3, 2.9, 3.6),
].join("");

/** Its back towards us. */
export const laptopFromBehind: Shape = {
  shapes: [
    joined(form(box(-52, -66, 104, 66, 8), THINGS.shell)),
    laptopBase(124),
    placed("translate(0 -36)", { d: PAW_PRINT, fill: THINGS.accent }),
  ],
};

/**
 * The back comes first, with its tab. The front begins at -14 and the back at -31, so a strip of
 * the darker shade shows above it.
 */
export const folder: Shape = {
  shapes: [
    joined(
      form(
        "M-50 -24Q-50 -31 -43 -31H-20Q-16 -31 -13 -27L-10 -23H43Q50 -23 50 -16V24Q50 31 43 31H-43Q-50 31 -50 24Z",
        THINGS.accentShade,
      ),
    ),
    joined(form("M-50 -8Q-50 -14 -44 -14H44Q50 -14 50 -8V24Q50 31 43 31H-43Q-50 31 -50 24Z", THINGS.accent)),
  ],
};

/**
 * The ticks and the lines beside them both step down by 17, so a change to one row spacing needs
 * the other.
 */
export const clipboard: Shape = {
  shapes: [
    joined(form(box(-36, -33, 72, 70, 7), THINGS.shell)),
    joined(form(box(-14, -39, 28, 13, 5), THINGS.accent)),
    line("M-20 -10l5 5l9 -10M-20 7l5 5l9 -10M-20 24l5 5l9 -10", THINGS.right, 4.6),
    line("M4 -8H22M4 9H20M4 26H16", THINGS.cable, 4.6),
  ],
};

/**
 * A path that should meet a plug or socket has to end near the point where that is placed, since
 * their cables leave at the origin.
 */
export const cable = (d: string): Shape => joined(limb(d, 5, THINGS.cable));

/** Its cable comes out at the origin, its prongs point up. */
export const plug: Shape = {
  shapes: [
    joined(form("M-8 -38h4v14h-4zM4 -38h4v14h-4z", THINGS.shell)),
    joined(form("M-14 -22Q-14 -26 -10 -26H10Q14 -26 14 -22V-10Q14 -2 5 0H-5Q-14 -2 -14 -10Z", THINGS.accent)),
  ],
};

/** What the plug goes into, its opening up. */
export const socket: Shape = {
  shapes: [
    joined(form("M-14 -24Q-14 -28 -10 -28H10Q14 -28 14 -24V-10Q14 -2 5 0H-5Q-14 -2 -14 -10Z", THINGS.shell)),
    line("M-6 -27V-20M6 -27V-20", PALETTE.ink, 4),
  ],
};
