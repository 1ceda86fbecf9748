/*
 * Turns a face, meaning the state of eyes, gaze and mouth, into the shapes of a character's head.
 * The head functions list their shapes from back to front, because SVG paints later shapes over
 * earlier ones: first the fur outlines, then the eyes, nose and mouth from the shared helpers. A
 * part of the face that is left out falls back to open eyes, a straight gaze and a smile. The mark
 * takes no face and is a constant.
 */
import { form, joined, line, marking, mirrored, oval, type PathShape, type Shape } from "./drawing";
import { PALETTE } from "./palette";

/** Every head is drawn around its middle. */
export interface Face {
  /**
   * Left out, they are open. Closed eyes ignore the gaze.
   */
  readonly eyes?: "open" | "closed";
  /** Where the eyes look, each way from -1 to 1. */
  readonly gaze?: readonly [x: number, y: number];
  /**
   * Left out, each head smiles.
   */
  readonly mouth?: "smile" | "half" | "open" | "puzzled";
}

/**
 * The mouth is centred on x = 0, and y is the height of its line. There is no default case, so
 * under strict null checks a new kind of mouth fails to compile until it is drawn here.
 */
function mouthShape(mouth: NonNullable<Face["mouth"]>, y: number): PathShape {
  const stroke = { stroke: PALETTE.ink, strokeWidth: 3 };
  switch (mouth) {
    case "smile":
      return { d: `M-9 ${y}Q-4.5 ${y + 5.5} 0 ${y + 1}Q4.5 ${y + 5.5} 9 ${y}`, ...stroke };
    case "puzzled":
      // T mirrors the last control point: the first half bends up towards y - 1.5, the second down
      // towards y + 4.5, which makes a wave.
      return { d: `M-8 ${y + 3}Q-3.5 ${y - 1.5} 0 ${y + 1.5}T8 ${y + 0.5}`, ...stroke };
    case "half":
      // Unlike the two line mouths this outline is closed and filled. It reaches down to y + 6 and
      // the open mouth to y + 9, while both are drawn around nearly the same line, so the upper
      // lip hardly moves in speech.
      return {
        d: `M-6 ${y}Q0 ${y + 2} 6 ${y}Q5 ${y + 6} 0 ${y + 6}Q-5 ${y + 6} -6 ${y}Z`,
        fill: PALETTE.tongue,
        ...stroke,
      };
    case "open":
      return {
        d: `M-9 ${y - 1}Q0 ${y + 2} 9 ${y - 1}Q8 ${y + 9} 0 ${y + 9}Q-8 ${y + 9} -9 ${y - 1}Z`,
        fill: PALETTE.tongue,
        ...stroke,
      };
  }
}

/**
 * Here y is the height of the upper corners, and the tip lies 7 below. The heads put the mouth 13
 * below this y, as in 17 and 30 for Mivo, which leaves 6 between tip and mouth.
 */
const noseShape = (y: number, fill: string): Shape => ({
  d: `M-6 ${y}Q0 ${y - 2.5} 6 ${y}Q5 ${y + 6} 0 ${y + 7}Q-5 ${y + 6} -6 ${y}Z`,
  fill,
});

/**
 * The pupil, its shine and the closed lid are sized in proportion to size; how far the pupil
 * travels is not.
 */
interface Eye {
  readonly x: number;
  readonly y: number;
  readonly size: number;
  readonly iris: string;
}

/**
 * The lid sags in the middle. For size 14 it runs 10.08 to each side, and its control point lies
 * about 8.6 lower, so the curve itself drops by half of that, about 4.3. It takes no iris, which
 * lets a head draw an eye that never opens.
 */
const closedEye = ({ x, y, size }: Pick<Eye, "x" | "y" | "size">): Shape => {
  const half = size * 0.72;
  return line(`M${x - half} ${y}Q${x} ${y + half * 0.85} ${x + half} ${y}`, PALETTE.ink, 4.2);
};

/**
 * The order is iris, pupil, shine, each over the one before. The shine is placed from the pupil,
 * so it travels along with the gaze.
 */
function eyeShape(eye: Eye, { eyes = "open", gaze: [right, down] = [0, 0] }: Face): Shape {
  if (eyes === "closed") return closedEye(eye);
  const { x, y, size, iris } = eye;
  // With the eye at -32, 5 and a gaze of [0.2, 1] the pupil lands at -31.3, 8. Nothing limits the
  // gaze here, so values beyond 1 push the pupil further towards the rim.
  const [pupilX, pupilY] = [x + right * 3.5, y + down * 3];
  return {
    shapes: [
      { d: oval(x, y, size, size + 1), fill: iris, stroke: PALETTE.ink, strokeWidth: 3.2 },
      { d: oval(pupilX, pupilY, size * 0.61, size * 0.75), fill: PALETTE.pupil },
      { d: oval(pupilX - size * 0.2, pupilY - size * 0.32, size * 0.23), fill: PALETTE.shine },
    ],
  };
}

/**
 * Only the ear on the left is written out; the other one comes from mirroring it at x = 0. The
 * head must therefore stay symmetrical, or the second ear no longer fits.
 */
const MIVO = {
  ear: "M-48 12L-59.4 6C-59.4 -14 -60 -42 -55 -53Q-51 -60 -43 -56C-31 -50 -19 -42 -9 -34Z",
  innerEar: "M-49 -17C-51 -28 -50 -37 -49 -42Q-48 -45 -44 -43C-38 -40 -32 -36 -27 -31Q-40 -27 -49 -17Z",
  head: "M0 -38C28 -38 50 -28 57 -8C66 20 50 42 0 42C-50 42 -66 20 -57 -8C-50 -28 -28 -38 0 -38Z",
  /** The half mask over the eye he lost. Its outer edge is the head's own. */
  patch:
    "M12.2 -37.8C30 -44 59.4 -30 59.4 -8L59.4 6C59.4 9 59 12 58.2 15C50 22 40 24 31 23C15 21 9 9 9.5 -8C10 -20 12 -28 12.2 -37.8Z",
  muzzle: "M0 8C4 14 22 14 22 28C22 39 12 43.5 0 43.5C-12 43.5 -22 39 -22 28C-22 14 -4 14 0 8Z",
} as const;

/**
 * The face moves only the eye on the left. The one on the patch is drawn closed whatever the face
 * says, so closing the eyes changes just one of them. The ear on that side has the rust of the
 * patch.
 */
export const mivoHead = (face: Face = {}): Shape => ({
  shapes: [
    joined(
      form(MIVO.ear, PALETTE.ginger),
      form(mirrored(MIVO.ear), PALETTE.rust),
      form(MIVO.head, PALETTE.ginger),
      marking(MIVO.patch, PALETTE.rust),
      marking(MIVO.innerEar, PALETTE.blush),
      marking(mirrored(MIVO.innerEar), PALETTE.blush),
      form(MIVO.muzzle, PALETTE.cream),
    ),
    line("M-7 -32Q-6 -26 -7 -21M-20 -30Q-18 -25 -19 -21", PALETTE.rust, 5),
    eyeShape({ x: -32, y: 5, size: 14, iris: PALETTE.mint }, face),
    closedEye({ x: 32, y: 5, size: 14 }),
    noseShape(17, PALETTE.rose),
    mouthShape(face.mouth ?? "smile", 30),
  ],
});

/** Mivo's head for the smallest sizes: fewer and bolder lines. */
export const mivoMark: Shape = {
  shapes: [
    joined(
      form(MIVO.ear, PALETTE.ginger, 5),
      form(mirrored(MIVO.ear), PALETTE.rust, 5),
      form(MIVO.head, PALETTE.ginger, 5),
      marking(MIVO.patch, PALETTE.rust),
      marking(
        "M0 10C4 15 20 16 20 29C20 38 12 42 0 42C-12 42 -20 38 -20 29C-20 16 -4 15 0 10Z",
        PALETTE.cream,
      ),
    ),
    { d: oval(-30, 3, 19, 20), fill: PALETTE.mint, stroke: PALETTE.ink, strokeWidth: 3 },
    { d: oval(-29, 3, 10.5, 13), fill: PALETTE.pupil },
    { d: oval(-33, -3, 4.4), fill: PALETTE.shine },
    line("M20 2Q32 13 44 2", PALETTE.ink, 7),
    { d: "M-8 18Q0 14 8 18Q6 26 0 27Q-6 26 -8 18Z", fill: PALETTE.rose },
  ],
};

/**
 * The muzzle narrows to a point at y = -24, above the eyes at y = 0, so it also forms the light
 * stripe between them.
 */
const PIMBO = {
  ear: "M-40 10L-50.3 3.5C-50.3 -18 -51 -48 -46 -57Q-43 -63 -36 -58C-26 -51 -18 -45 -10 -38Z",
  innerEar: "M-41 -24C-42 -34 -42 -40 -41 -45Q-40 -48 -37 -46C-32 -42 -28 -39 -24 -35Q-34 -32 -41 -24Z",
  head: "M0 -42C28 -42 47 -28 50 -2C53 28 32 44 0 44C-32 44 -53 28 -50 -2C-47 -28 -28 -42 0 -42Z",
  muzzle: "M0 -24C5 -4 30 6 30 26C30 39 16 45.5 0 45.5C-16 45.5 -30 39 -30 26C-30 6 -5 -4 0 -24Z",
} as const;

/**
 * Both eyes get the same face, so they close together and their pupils move in parallel.
 */
export const pimboHead = (face: Face = {}): Shape => ({
  shapes: [
    joined(
      form(PIMBO.ear, PALETTE.coal),
      form(mirrored(PIMBO.ear), PALETTE.coal),
      form(PIMBO.head, PALETTE.coal),
      marking(PIMBO.innerEar, PALETTE.blush),
      marking(mirrored(PIMBO.innerEar), PALETTE.blush),
      form(PIMBO.muzzle, PALETTE.cream),
    ),
    eyeShape({ x: -25, y: 0, size: 12, iris: PALETTE.amber }, face),
    eyeShape({ x: 25, y: 0, size: 12, iris: PALETTE.amber }, face),
    noseShape(14, PALETTE.ink),
    mouthShape(face.mouth ?? "smile", 27),
  ],
});

/**
 * The tufts make the head widest at x = 64 and -64, outside the ears. The blaze starts just inside
 * the top of the head and ends at y = -16, well above the muzzle.
 */
const ONDESSA = {
  ear: "M-52 0C-58 -24 -59 -46 -55 -57Q-52 -63 -45 -58C-33 -50 -20 -41 -10 -32Z",
  innerEar: "M-46 -20C-49 -30 -49 -38 -48 -43Q-47 -46 -43 -44C-37 -40 -31 -36 -26 -31Q-38 -28 -46 -20Z",
  /** With tufts at the cheeks. */
  head: "M0 -37C27 -37 46 -28 52 -9C54 -2 58 5 64 9C62 14 60 17 56 19C57 25 58 29 60 33C53 35 47 35 42 36C31 42 16 44 0 44C-16 44 -31 42 -42 36C-47 35 -53 35 -60 33C-58 29 -57 25 -56 19C-60 17 -62 14 -64 9C-58 5 -54 -2 -52 -9C-46 -28 -27 -37 0 -37Z",
  blaze: "M-7 -35.5Q0 -37 7 -35.5Q5 -22 0 -16Q-5 -22 -7 -35.5Z",
  muzzle: "M0 6C8 10 25 12 25 27C25 39 13 44.5 0 44.5C-13 44.5 -25 39 -25 27C-25 12 -8 10 0 6Z",
} as const;

export const ondessaHead = (face: Face = {}): Shape => ({
  shapes: [
    joined(
      form(ONDESSA.ear, PALETTE.heather),
      form(mirrored(ONDESSA.ear), PALETTE.heather),
      form(ONDESSA.head, PALETTE.lilac),
      marking(ONDESSA.innerEar, PALETTE.mist),
      marking(mirrored(ONDESSA.innerEar), PALETTE.mist),
      marking(ONDESSA.blaze, PALETTE.heather),
      form(ONDESSA.muzzle, PALETTE.mist),
    ),
    eyeShape({ x: -29, y: 2, size: 12, iris: PALETTE.sky }, face),
    eyeShape({ x: 29, y: 2, size: 12, iris: PALETTE.sky }, face),
    noseShape(15, PALETTE.rose),
    mouthShape(face.mouth ?? "smile", 28),
  ],
});
