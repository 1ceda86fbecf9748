import { form, joined, limb, line, marking, mirrored, oval, type Shape, tip } from "./drawing";
import { PALETTE, THINGS } from "./palette";

/** All bodies are drawn below a head whose middle is the origin. */
interface Coat {
  readonly fur: string;
  readonly light: string;
}

const MIVO_COAT: Coat = { fur: PALETTE.ginger, light: PALETTE.cream };
export const PIMBO_COAT: Coat = { fur: PALETTE.coal, light: PALETTE.cream };
export const ONDESSA_COAT: Coat = { fur: PALETTE.lilac, light: PALETTE.mist };

/** A leg along a line from the paw to the body. */
export const leg = (d: string, { fur, light } = MIVO_COAT): Shape =>
  joined(limb(d, 18, fur, 0.82), tip(d, 22, light, 5));

/** A leg whose paw lies in front of something and is drawn there, by `paw`. */
export const legBehind = (d: string, { fur } = MIVO_COAT): Shape => joined(limb(d, 18, fur, 0.75));

export const paw = (x: number, y: number, { light } = MIVO_COAT): Shape => ({
  shapes: [
    joined(form(oval(x, y, 14, 11), light)),
    line(`M${x - 4.5} ${y + 4}v4M${x + 4.5} ${y + 4}v4`, PALETTE.ink, 2.6),
  ],
});

export const tail = (d: string, { fur, light } = MIVO_COAT): Shape =>
  joined(limb(d, 16, fur), tip(d, 19, light, 10));

const BIB = "M-18 34C-20 50 -12 60 0 68C12 60 20 50 18 34Z";

/** Sitting, without the forelegs. The floor is at 126. */
export const torso = ({ fur, light } = MIVO_COAT): Shape =>
  joined(
    form("M-24 26C-36 52 -50 78 -50 102C-50 120 -36 124 0 124C36 124 50 120 50 102C50 78 36 52 24 26Z", fur),
    form(oval(-34, 116, 18, 10), light),
    form(oval(34, 116, 18, 10), light),
    marking(BIB, light),
  );

const LEFT_FORELEG = "M-13 114C-13 104 -14 94 -14 84";
export const leftForeleg = (coat = MIVO_COAT): Shape => leg(LEFT_FORELEG, coat);
export const rightForeleg = (coat = MIVO_COAT): Shape => leg(mirrored(LEFT_FORELEG), coat);

/** Shoulders and one raised leg in front of a disc, whose lower edge they share. */
export const portrait = (raisedLeg: string, { fur, light } = MIVO_COAT): Shape => ({
  shapes: [
    { d: oval(0, 12, 84), fill: THINGS.floor },
    joined(
      form(
        "M-24 26C-42 36 -58 44 -61 58Q-62 65 -55 71.4A81 81 0 0 0 55 71.4Q62 65 61 58C58 44 42 36 24 26Z",
        fur,
      ),
      limb(raisedLeg, 18, fur),
      tip(raisedLeg, 22, light, 5),
      marking(BIB, light),
    ),
  ],
});

/** Shoulders that end behind an edge at 84. */
export const shoulders = ({ fur, light } = MIVO_COAT): Shape =>
  joined(form("M-24 26C-38 44 -48 62 -52 84V92H52V84C48 62 38 44 24 26Z", fur), marking(BIB, light));
