/*
 * Composes the finished pictures from bodies, heads and things. Each scene names its size and the
 * point that becomes the origin, and then lists its shapes from back to front, so moving an entry
 * changes what covers what. The pictures are built once, when the module loads, and are looked up
 * by name in the table at the end, which also yields the type of the names.
 */
import {
  leftForeleg,
  leg,
  legBehind,
  ONDESSA_COAT,
  PIMBO_COAT,
  paw,
  portrait,
  rightForeleg,
  shoulders,
  tail,
  torso,
} from "./bodies";
import { form, joined, limb, line, mirrored, type Picture, placed, type Shape, tip } from "./drawing";
import { mivoHead, ondessaHead, pimboHead } from "./heads";
import { PALETTE, THINGS } from "./palette";
import { cable, clipboard, floor, folder, laptop, laptopFromBehind, ledge, plug, socket } from "./things";

/** A picture whose shapes are placed around a point of it, mostly the middle of Mivo's head. */
const scene = (
  width: number,
  height: number,
  [x, y]: readonly [number, number],
  ...shapes: readonly Shape[]
): Picture => ({
  width,
  height,
  shape: placed(`translate(${x} ${y})`, ...shapes),
});

/**
 * Where the tail is on the right, the scenes put the origin left of the middle to make room for
 * it: at 94 of 204, 110 units remain on that side.
 */
const LEFT_TAIL = "M-86 66C-98 88 -84 110 -40 112";
const RIGHT_TAIL = mirrored(LEFT_TAIL);

/**
 * The raised leg stands in for the right foreleg. The head comes last and turns about its own
 * middle, which is the origin.
 */
const waving = scene(
  210,
  204,
  [106, 68],
  floor(0, 125, 76),
  tail(LEFT_TAIL),
  torso(),
  leftForeleg(),
  leg("M86 18C86 42 66 56 36 62"),
  placed("rotate(-4)", mivoHead({ mouth: "open" })),
);

/**
 * The laptop stands at y = 126 and its lid reaches up to 60, in front of the body. The paws come
 * after it, so that they lie on its edges at x = 52 and -52.
 */
const atLaptop = scene(
  204,
  204,
  [94, 68],
  floor(6, 127, 92),
  tail(RIGHT_TAIL),
  torso(),
  mivoHead({ gaze: [0.2, 1] }),
  placed("translate(0 126)", laptopFromBehind),
  paw(-54, 112),
  paw(54, 112),
);

/**
 * Limb and tip are given the same path, so the paw stays on the leg when the path changes.
 */
const STRETCHED_LEG = "M-92 95C-68 96 -42 87 -12 78";
const HIND_LEG = "M70 94C71 74 73 54 73 32";
/**
 * The two legs behind come before the body. A transform list works from right to left: the head
 * turns about its own middle first and then moves, which puts it at 76, 107 in the picture.
 */
const stretch = scene(
  236,
  190,
  [124, 76],
  floor(-6, 101, 106),
  tail("M70 -54C104 -54 102 -12 64 14"),
  leg("M46 94C48 70 54 50 60 34"),
  leg("M-106 90C-80 94 -66 86 -46 76"),
  joined(
    limb(HIND_LEG, 20, PALETTE.ginger),
    limb("M-26 65C-2 61 24 48 56 32", 54, PALETTE.ginger),
    limb(STRETCHED_LEG, 18, PALETTE.ginger),
    tip(HIND_LEG, 23, PALETTE.cream, 5),
    tip(STRETCHED_LEG, 22, PALETTE.cream, 5),
  ),
  placed("translate(-48 31) rotate(-6)", mivoHead({ mouth: "open" })),
);

/**
 * The turns make plug and socket face each other. The prongs, 38 long from the origin, end at -50
 * + 38 × 1.2 = -4.4 and the socket opens at 48 - 28 × 1.2 = 14.4, so a gap stays between them.
 */
const connector = scene(
  230,
  204,
  [115, 68],
  floor(0, 125, 80),
  cable("M-56 86C-84 86 -76 116 -108 116"),
  cable("M56 86C84 86 76 116 108 116"),
  torso(),
  placed("translate(-50 88) rotate(90) scale(1.2)", plug),
  placed("translate(48 88) rotate(-90) scale(1.2)", socket),
  leg("M-51 90C-72 80 -54 58 -28 56"),
  leg("M51 90C72 80 54 58 28 56"),
  mivoHead({ gaze: [0.6, 1] }),
);

/**
 * The legs come before the folder and the paws after it, so that it looks held.
 */
const withFolder = scene(
  204,
  204,
  [94, 68],
  floor(6, 125, 76),
  tail(RIGHT_TAIL),
  torso(),
  legBehind("M-50 84C-62 72 -48 56 -26 56"),
  legBehind("M50 84C62 72 48 56 26 56"),
  placed("translate(0 84)", folder),
  paw(-49, 88),
  paw(49, 88),
  mivoHead({ mouth: "open" }),
);

const sitting = scene(
  204,
  204,
  [94, 68],
  floor(6, 125, 76),
  tail(RIGHT_TAIL),
  torso(),
  leftForeleg(),
  rightForeleg(),
  mivoHead(),
);

const CURLED_TAIL = "M8 59.5C40 61 66 60 80 44";
/**
 * The origin lies in the body here, not in the head. The tail comes after the head and so curls in
 * front of it.
 */
const sleeping = scene(
  220,
  160,
  [108, 82],
  floor(0, 68, 100),
  joined(form("M-60 66C-70 10 -20 -22 30 -18C76 -14 98 20 94 50Q92 68 72 68H-50Z", PALETTE.ginger)),
  line("M46 -6Q49 3 45 11M62 1Q65 10 61 18M77 14Q79 22 75 29", PALETTE.rust, 6),
  placed("translate(-38 26) rotate(-4)", mivoHead({ eyes: "closed" })),
  joined(limb(CURLED_TAIL, 16, PALETTE.ginger, 0.76), tip(CURLED_TAIL, 19, PALETTE.cream, 10)),
  line("M40 -44h9l-9 10h9M58 -66h12l-12 13h12", THINGS.breath, 4),
);

/**
 * The ledge covers y from 27 to 43. That hides the chin, which ends near 40, and the mouth, whose
 * line is at 27.
 */
const peeking = scene(
  204,
  118,
  [102, 68],
  placed("translate(0 -3)", mivoHead({ gaze: [0, -0.2] })),
  ledge(-94, 27, 188),
  paw(-48, 31),
  paw(48, 31),
);

const CROSS = "M-13 -13L13 13M13 -13L-13 13";
/**
 * The origin is far to the left to leave room for the laptop. Its base reaches 4 × .92 below 82,
 * so it rests on the ledge at 86.
 */
const errorMark = scene(
  228,
  176,
  [76, 70],
  shoulders(),
  placed("rotate(-6)", mivoHead({ gaze: [1, 0.6], mouth: "puzzled" })),
  ledge(-72, 86, 220),
  placed("translate(88 82) scale(.92)", laptop(line(CROSS, THINGS.wrong, 8))),
  paw(-38, 88),
);

/**
 * The cracks spread from one point at -6, -4 and stay within the screen, which reaches 40 to each
 * side and 24.5 up and down.
 */
const CRACKS =
  "M-6 -4L-16 -24M-6 -4L-38 2M-6 -4L-14 24M-6 -4L14 10L22 24M-6 -4L12 -12L20 -24M12 -12L38 -8M14 10L38 14";
/**
 * The leg follows the head in the list because its paw is held against it.
 */
const errorScreen = scene(
  262,
  204,
  [106, 68],
  floor(32, 125, 118),
  tail(LEFT_TAIL),
  torso(),
  leftForeleg(),
  placed("rotate(-5)", mivoHead({ gaze: [1, 0.8], mouth: "puzzled" })),
  leg("M50 -30C92 -24 90 42 36 64"),
  placed("translate(94 124)", laptop(line(CRACKS, THINGS.crack, 2.4))),
);

const waveBust = scene(
  200,
  180,
  [94, 78],
  portrait("M86 14C86 40 70 58 36 68"),
  placed("rotate(-4)", mivoHead({ mouth: "open" })),
);

/**
 * The outer two are smaller, and the shift of 14 keeps them on the common floor: 125 × .89 + 14 is
 * about 125. They turn and look towards the middle.
 */
const trioTeam = scene(
  372,
  204,
  [186, 68],
  floor(0, 125, 176),
  placed(
    "translate(-116 14) scale(.89)",
    torso(PIMBO_COAT),
    leftForeleg(PIMBO_COAT),
    rightForeleg(PIMBO_COAT),
    placed("rotate(5)", pimboHead({ gaze: [1, 0.6] })),
  ),
  placed(
    "translate(116 14) scale(.89)",
    torso(ONDESSA_COAT),
    leftForeleg(ONDESSA_COAT),
    rightForeleg(ONDESSA_COAT),
    placed("rotate(-5)", ondessaHead({ gaze: [-1, 0.6] })),
  ),
  torso(),
  mivoHead({ gaze: [0, 1], mouth: "open" }),
  placed("translate(0 126)", laptopFromBehind),
  paw(-54, 112),
  paw(54, 112),
);

/**
 * Each part of the body needs the coat passed to it. The head is raised by 4 so that the chin, at
 * 41.5, stays clear of the clip, which begins at 45.
 */
const pimboClipboard = scene(
  204,
  210,
  [110, 74],
  floor(0, 125, 76),
  tail(LEFT_TAIL, PIMBO_COAT),
  torso(PIMBO_COAT),
  legBehind("M-44 88C-60 76 -46 56 -26 56", PIMBO_COAT),
  legBehind("M44 88C60 76 46 56 26 56", PIMBO_COAT),
  placed("translate(0 -4)", pimboHead()),
  placed("translate(0 84)", clipboard),
  paw(-42, 92, PIMBO_COAT),
  paw(42, 92, PIMBO_COAT),
);

const offlinePlug = scene(
  214,
  204,
  [108, 68],
  floor(0, 125, 82),
  tail(LEFT_TAIL),
  cable("M84 44C92 72 72 84 84 100C90 112 72 118 40 114"),
  torso(),
  leftForeleg(),
  placed("translate(84 40) rotate(6)", plug),
  leg("M82 42C74 58 58 64 36 64"),
  placed("rotate(4)", mivoHead({ gaze: [1, 0.1], mouth: "puzzled" })),
);

/**
 * Two cables come before the body and two after it. Their ends nearly meet at its sides, as at
 * -40, 74 and -41, 72, so they seem to wind around it.
 */
const offlineTangle = scene(
  224,
  204,
  [112, 68],
  floor(0, 125, 80),
  cable("M-84 30C-92 58 -74 76 -40 74"),
  cable("M84 30C92 62 76 92 48 96"),
  torso(),
  cable("M-41 72C-24 88 20 102 49 92"),
  cable("M-49 94C-28 106 24 94 42 74"),
  placed("translate(-84 28) rotate(-8)", plug),
  placed("translate(84 28) rotate(8)", socket),
  leg("M-83 28C-78 46 -60 58 -34 60"),
  leg("M83 28C78 46 60 58 34 60"),
  mivoHead({ gaze: [0, 1], mouth: "puzzled" }),
);

export const POSES = {
  waving,
  laptop: atLaptop,
  stretch,
  connector,
  folder: withFolder,
  sitting,
  sleeping,
  peeking,
  errorMark,
  errorScreen,
  waveBust,
  trioTeam,
  pimboClipboard,
  offlinePlug,
  offlineTangle,
} satisfies Readonly<Record<string, Picture>>;

/**
 * This stays a union of the names because the table is checked with satisfies; a Record annotation
 * would widen it to string.
 */
export type MascotPose = keyof typeof POSES;
