/*!
 * Most drawings come from Lucide (ISC License, Copyright (c) Lucide Icons and Contributors), some of them by way
 * of Feather (MIT License, Copyright (c) 2013-2023 Cole Bemis). The licences stand in icons.license.txt.
 */

/** One stroke of a line drawing on a grid of 24 × 24. */
export type IconPart =
  | { readonly kind: "path"; readonly d: string }
  | { readonly kind: "circle"; readonly cx: number; readonly cy: number; readonly r: number }
  | {
      /**
       * The field that tells the kinds apart. `IconPartShape` and `iconPartKey` both switch on it
       * without a default, so a new kind needs a case in each of them, and a key that cannot
       * collide with those of the other kinds.
       */
      readonly kind: "rect";
      /**
       * The left edge, in units of the grid and not in pixels: at the default size of 16, one unit
       * is 16 / 24, about 0.67 pixels.
       */
      readonly x: number;
      /**
       * The top edge, as y grows downwards. Together with `x` and `width` it makes up the React
       * key: the two bars of `pause` become "rect-6-4-4" and "rect-14-4-4", told apart by `x`
       * alone.
       */
      readonly y: number;
      /**
       * Measured between the middles of the strokes. The line is 1.8 units wide and reaches 0.9
       * beyond each edge, so a rectangle from 2 to 22 covers 1.1 to 22.9 and still fits the grid.
       */
      readonly width: number;
      /**
       * Not part of the React key, and neither is `rx`: two rectangles of one icon that differ
       * only in these would get the same key.
       */
      readonly height: number;
      /** The corners are square without it. */
      readonly rx?: number;
    };

/**
 * Wraps the data of an SVG path, which is drawn as it stands and is not checked here. One string
 * may lift the pen and hold several strokes: in `mic`, the second "M" starts the stem below the
 * arc. A tiny line such as "M12 8h.01" in `info` shows as a dot, because `Icon` draws with round
 * caps. The string is also the React key of the part, so one icon must not hold the same path
 * twice.
 */
export const pathPart = (d: string): IconPart => ({ kind: "path", d });

/**
 * Takes the centre first, then the radius: `circlePart(12, 12, 10)` is the ring from 2 to 22 that
 * frames `info` and `ban`. The key is made of the centre only, here "circle-12-12", so two rings
 * around one centre in the same icon would clash. The dots of `ellipsis` have centres at 12, 19
 * and 5 and stay apart.
 */
export const circlePart = (cx: number, cy: number, r: number): IconPart => ({ kind: "circle", cx, cy, r });

/**
 * Takes the left and top edges, then the size, not the opposite corner: `rectPart(9, 2, 6, 12, 3)`
 * in `mic` reaches from 9 to 15 across and from 2 to 14 down, and its radius of 3, half the width,
 * makes both ends round. Without `rx` the property is absent instead of undefined, since spreading
 * false adds nothing. A radius of 0 is kept, because the test is for undefined and not for a falsy
 * value.
 */
export const rectPart = (x: number, y: number, width: number, height: number, rx?: number): IconPart => ({
  kind: "rect",
  x,
  y,
  width,
  height,
  ...(rx !== undefined && { rx }),
});

/**
 * Shared by `shield` and `shield-check`, so both outlines stay the same when this one changes. It
 * runs from the tip at (12, 22) up the right side to (20, 11) and (20, 5), over the top at (12,
 * 2), down to (4, 5) and (4, 11), and back to the tip. The check mark, from (9, 12) by (11, 14) to
 * (15, 10), lies within it.
 */
const SHIELD = pathPart("M12 22c5.5-2.5 8-6 8-11V5l-8-3-8 3v6c0 5 2.5 8.5 8 11z");

/** Every icon there is, with its parts in the order in which they are drawn. */
export const ICONS = {
  mic: [rectPart(9, 2, 6, 12, 3), pathPart("M5 10v2a7 7 0 0 0 14 0v-2M12 19v3")],
  "circle-arrow-down": [circlePart(12, 12, 10), pathPart("M12 8v8"), pathPart("m8 12 4 4 4-4")],
  bell: [pathPart("M6 8a6 6 0 0 1 12 0c0 7 3 9 3 9H3s3-2 3-9"), pathPart("M10.3 21a1.94 1.94 0 0 0 3.4 0")],
  key: [
    pathPart("m15.5 7.5 2.3 2.3a1 1 0 0 0 1.4 0l2.1-2.1a1 1 0 0 0 0-1.4L19 4"),
    pathPart("m21 2-9.6 9.6"),
    circlePart(7.5, 15.5, 5.5),
  ],
  keyboard: [
    pathPart("M10 8h.01"),
    pathPart("M12 12h.01"),
    pathPart("M14 8h.01"),
    pathPart("M16 12h.01"),
    pathPart("M18 8h.01"),
    pathPart("M6 8h.01"),
    pathPart("M7 16h10"),
    pathPart("M8 12h.01"),
    rectPart(2, 4, 20, 16, 2),
  ],
  power: [pathPart("M12 2v10"), pathPart("M18.4 6.6a9 9 0 1 1-12.77.04")],
  rows: [rectPart(3, 3, 18, 18, 2), pathPart("M3 12h18")],
  activity: [pathPart("M22 12h-4l-3 9L9 3l-3 9H2")],
  "audio-lines": [
    pathPart("M2 10v3"),
    pathPart("M6 6v11"),
    pathPart("M10 3v18"),
    pathPart("M14 8v7"),
    pathPart("M18 5v13"),
    pathPart("M22 10v3"),
  ],
  phone: [
    pathPart(
      "M13.832 16.568a1 1 0 0 0 1.213-.303l.355-.465A2 2 0 0 1 17 15h3a2 2 0 0 1 2 2v3a2 2 0 0 1-2 2A18 18 0 0 1 2 4a2 2 0 0 1 2-2h3a2 2 0 0 1 2 2v3a2 2 0 0 1-.8 1.6l-.468.351a1 1 0 0 0-.292 1.233 14 14 0 0 0 6.392 6.384",
    ),
  ],
  "phone-off": [
    pathPart(
      "M10.1 13.9a14 14 0 0 0 3.732 2.668 1 1 0 0 0 1.213-.303l.355-.465A2 2 0 0 1 17 15h3a2 2 0 0 1 2 2v3a2 2 0 0 1-2 2 18 18 0 0 1-12.728-5.272",
    ),
    pathPart("M22 2 2 22"),
    pathPart(
      "M4.76 13.582A18 18 0 0 1 2 4a2 2 0 0 1 2-2h3a2 2 0 0 1 2 2v3a2 2 0 0 1-.8 1.6l-.468.351a1 1 0 0 0-.292 1.233 14 14 0 0 0 .244.473",
    ),
  ],
  archive: [
    rectPart(2, 3, 20, 5, 1),
    pathPart("M4 8v11a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V8"),
    pathPart("M10 12h4"),
  ],
  pin: [
    pathPart("M16 9V4l1-1V2H7v1l1 1v5a2 2 0 0 1-1 1.73l-2 1.27v2h14v-2l-2-1.27A2 2 0 0 1 16 9Z"),
    pathPart("M12 14v8"),
  ],
  "pin-off": [
    pathPart("M12 17v5"),
    pathPart("M15.12 9.88 16 9V4l1-1V2H7v1l1 1v1"),
    pathPart("M9.41 9.41C9.2 9.62 9 9.82 8.76 10l-3.4 2.03A1 1 0 0 0 5 13v2h10"),
    pathPart("m2 2 20 20"),
  ],
  "arrow-up": [pathPart("m5 12 7-7 7 7"), pathPart("M12 19V5")],
  "arrow-left": [pathPart("m12 19-7-7 7-7"), pathPart("M19 12H5")],
  "list-filter": [pathPart("M4 7h16M7 12h10m-7 5h4")],
  ban: [circlePart(12, 12, 10), pathPart("m4.9 4.9 14.2 14.2")],
  check: [pathPart("M20 6 9 17l-5-5")],
  globe: [
    circlePart(12, 12, 10),
    pathPart("M12 2a14.5 14.5 0 0 0 0 20 14.5 14.5 0 0 0 0-20"),
    pathPart("M2 12h20"),
  ],
  "maximize-2": [pathPart("M15 3h6v6"), pathPart("m21 3-7 7"), pathPart("m3 21 7-7"), pathPart("M9 21H3v-6")],
  "minimize-2": [
    pathPart("m14 10 7-7"),
    pathPart("M20 10h-6V4"),
    pathPart("m3 21 7-7"),
    pathPart("M4 14h6v6"),
  ],
  monitor: [rectPart(2, 4, 20, 13, 2), pathPart("M8 21h8M12 17v4")],
  "chevron-down": [pathPart("m6 9 6 6 6-6")],
  "chevron-left": [pathPart("m15 18-6-6 6-6")],
  "chevron-right": [pathPart("m9 18 6-6-6-6")],
  "circle-alert": [circlePart(12, 12, 10), pathPart("M12 8v4"), pathPart("M12 16h.01")],
  "circle-check": [circlePart(12, 12, 10), pathPart("m9 12 2 2 4-4")],
  copy: [rectPart(8, 8, 14, 14, 2), pathPart("M4 16c-1.1 0-2-.9-2-2V4c0-1.1.9-2 2-2h10c1.1 0 2 .9 2 2")],
  "circle-user": [circlePart(12, 8, 4), pathPart("M4 21a8 8 0 0 1 16 0")],
  clock: [circlePart(12, 12, 9), pathPart("M12 7v5l3 2")],
  "corner-down-right": [pathPart("m15 10 5 5-5 5"), pathPart("M4 4v7a4 4 0 0 0 4 4h12")],
  crown: [
    pathPart(
      "M11.562 3.266a.5.5 0 0 1 .876 0L15.39 8.87a1 1 0 0 0 1.516.294L21.183 5.5a.5.5 0 0 1 .798.519l-2.834 10.246a1 1 0 0 1-.956.734H5.81a1 1 0 0 1-.957-.734L2.02 6.02a.5.5 0 0 1 .798-.519l4.276 3.664a1 1 0 0 0 1.516-.294z",
    ),
    pathPart("M5 21h14"),
  ],
  cpu: [
    rectPart(4, 4, 16, 16, 2),
    rectPart(9, 9, 6, 6),
    pathPart("M15 2v2"),
    pathPart("M9 2v2"),
    pathPart("M15 20v2"),
    pathPart("M9 20v2"),
    pathPart("M20 15h2"),
    pathPart("M20 9h2"),
    pathPart("M2 15h2"),
    pathPart("M2 9h2"),
  ],
  dices: [
    rectPart(2, 10, 12, 12, 2),
    pathPart("m17.92 14 3.5-3.5a2.24 2.24 0 0 0 0-3l-5-4.92a2.24 2.24 0 0 0-3 0L10 6"),
    pathPart("M6 18h.01"),
    pathPart("M10 14h.01"),
    pathPart("M15 6h.01"),
    pathPart("M18 9h.01"),
  ],
  ellipsis: [circlePart(12, 12, 1), circlePart(19, 12, 1), circlePart(5, 12, 1)],
  "external-link": [
    pathPart("M15 3h6v6"),
    pathPart("M10 14 21 3"),
    pathPart("M18 13v6a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2h6"),
  ],
  flag: [pathPart("M4 15s1-1 4-1 5 2 8 2 4-1 4-1V3s-1 1-4 1-5-2-8-2-4 1-4 1z"), pathPart("M4 22v-7")],
  file: [
    pathPart("M15 2H6a2 2 0 0 0-2 2v16a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V7Z"),
    pathPart("M14 2v4a2 2 0 0 0 2 2h4"),
  ],
  folder: [
    pathPart(
      "M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z",
    ),
  ],
  "folder-plus": [
    pathPart("M12 10v6"),
    pathPart("M9 13h6"),
    pathPart(
      "M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z",
    ),
  ],
  info: [circlePart(12, 12, 10), pathPart("M12 16v-4"), pathPart("M12 8h.01")],
  inbox: [
    pathPart("M22 12h-6l-2 3h-4l-2-3H2"),
    pathPart(
      "M5.45 5.11 2 12v6a2 2 0 0 0 2 2h16a2 2 0 0 0 2-2v-6l-3.45-6.89A2 2 0 0 0 16.76 4H7.24a2 2 0 0 0-1.79 1.11z",
    ),
  ],
  link: [
    pathPart("M10 13a5 5 0 0 0 7.54.54l3-3a5 5 0 0 0-7.07-7.07l-1.72 1.71"),
    pathPart("M14 11a5 5 0 0 0-7.54-.54l-3 3a5 5 0 0 0 7.07 7.07l1.71-1.71"),
  ],
  loader: [pathPart("M21 12a9 9 0 1 1-6.22-8.56")],
  lock: [rectPart(4, 11, 16, 10, 2), pathPart("M8 11V7a4 4 0 0 1 8 0v4")],
  message: [pathPart("M21 15a2 2 0 0 1-2 2H7l-4 4V5a2 2 0 0 1 2-2h14a2 2 0 0 1 2 2z")],
  pause: [rectPart(6, 4, 4, 16), rectPart(14, 4, 4, 16)],
  "panel-left": [rectPart(3, 3, 18, 18, 2), pathPart("M9 3v18")],
  "panel-left-close": [rectPart(3, 3, 18, 18, 2), pathPart("M9 3v18"), pathPart("m16 15-3-3 3-3")],
  "panel-left-open": [rectPart(3, 3, 18, 18, 2), pathPart("M9 3v18"), pathPart("m14 9 3 3-3 3")],
  "panel-right-close": [rectPart(3, 3, 18, 18, 2), pathPart("M15 3v18"), pathPart("m8 9 3 3-3 3")],
  "panel-right-open": [rectPart(3, 3, 18, 18, 2), pathPart("M15 3v18"), pathPart("m10 15-3-3 3-3")],
  pencil: [pathPart("M12 20h9"), pathPart("M16.5 3.5a2.12 2.12 0 0 1 3 3L7 19l-4 1 1-4Z")],
  speaker: [pathPart("M3 9v6h4l5 4V5L7 9H3m13 0a4 4 0 0 1 0 6m2-8a7 7 0 0 1 0 10")],
  play: [pathPart("m6 3 14 9-14 9V3z")],
  plus: [pathPart("M5 12h14"), pathPart("M12 5v14")],
  "rotate-ccw": [pathPart("M3 12a9 9 0 1 0 9-9 9.75 9.75 0 0 0-6.74 2.74L3 8"), pathPart("M3 3v5h5")],
  save: [
    pathPart(
      "M15.2 3a2 2 0 0 1 1.4.6l3.8 3.8a2 2 0 0 1 .6 1.4V19a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2z",
    ),
    pathPart("M17 21v-7a1 1 0 0 0-1-1H8a1 1 0 0 0-1 1v7"),
    pathPart("M7 3v4a1 1 0 0 0 1 1h7"),
  ],
  shuffle: [
    pathPart("m18 14 4 4-4 4"),
    pathPart("m18 2 4 4-4 4"),
    pathPart("M2 18h2.5a6 6 0 0 0 5-3L14 9a6 6 0 0 1 5-3h3"),
    pathPart("M2 6h2.5a6 6 0 0 1 5 3l5 6a6 6 0 0 0 5 3H22"),
  ],
  search: [pathPart("m21 21-4.34-4.34"), circlePart(11, 11, 8)],
  share: [
    pathPart("M12 2v13"),
    pathPart("m16 6-4-4-4 4"),
    pathPart("M4 12v8a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-8"),
  ],
  shield: [SHIELD],
  "shield-check": [SHIELD, pathPart("m9 12 2 2 4-4")],
  sparkles: [
    pathPart(
      "m12 3-1.9 5.8a2 2 0 0 1-1.3 1.3L3 12l5.8 1.9a2 2 0 0 1 1.3 1.3L12 21l1.9-5.8a2 2 0 0 1 1.3-1.3L21 12l-5.8-1.9a2 2 0 0 1-1.3-1.3Z",
    ),
  ],
  trash: [
    pathPart("M3 6h18"),
    pathPart("M19 6v14a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2V6"),
    pathPart("M8 6V4a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v2"),
  ],
  "triangle-alert": [
    pathPart("m21.73 18-8-14a2 2 0 0 0-3.48 0l-8 14A2 2 0 0 0 4 21h16a2 2 0 0 0 1.73-3"),
    pathPart("M12 9v4"),
    pathPart("M12 17h.01"),
  ],
  user: [pathPart("M16 21v-2a4 4 0 0 0-4-4H6a4 4 0 0 0-4 4v2"), circlePart(9, 7, 4)],
  "user-plus": [
    pathPart("M16 21v-2a4 4 0 0 0-4-4H6a4 4 0 0 0-4 4v2"),
    circlePart(9, 7, 4),
    pathPart("M19 8v6"),
    pathPart("M22 11h-6"),
  ],
  users: [
    pathPart("M16 21v-2a4 4 0 0 0-4-4H6a4 4 0 0 0-4 4v2"),
    pathPart("M16 3.128a4 4 0 0 1 0 7.744"),
    pathPart("M22 21v-2a4 4 0 0 0-3-3.87"),
    circlePart(9, 7, 4),
  ],
  x: [pathPart("M18 6 6 18"), pathPart("m6 6 12 12")],
} as const satisfies Readonly<Record<string, readonly IconPart[]>>;

/**
 * The names come from the keys of `ICONS`, so an added drawing can be used at once, and a removed
 * or misspelt one fails to compile where it is used. This works because the table is checked with
 * `satisfies`: a type annotation of `Record<string, …>` would widen every name to string. `Icon`
 * relies on it when it looks up a name and maps over the parts without asking whether there are
 * any. The check is gone at run time, so a name that comes from data has to be narrowed before it
 * is passed on.
 */
export type IconName = keyof typeof ICONS;
