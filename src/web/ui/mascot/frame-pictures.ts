/*
 * Draws one picture for each frame name and turns them all into SVG data addresses once, when the
 * module loads.
 */
import { paw, shoulders } from "./bodies";
import { type Picture, placed } from "./drawing";
import type { MascotFrame } from "./frames";
import { type Face, mivoHead } from "./heads";
import { svgFile } from "./svg-file";

/** Mivo with his paws on the picture's lower edge. */
const peeking = (face: Face, move = "translate(0 0)"): Picture => ({
  width: 144,
  height: 144,
  shape: placed("translate(72 101)", placed(move, shoulders(), mivoHead(face)), paw(-46, 31), paw(46, 31)),
});

/**
 * A move shifts head and shoulders only; the paws lie outside it and stay put. The lower edge is
 * 144 - 101 = 43 below the origin and the shoulders reach to 92, so raising them by 14 opens no
 * gap.
 */
const FRAMES: Readonly<Record<MascotFrame, Picture>> = {
  base: peeking({}),
  blink: peeking({ eyes: "closed" }),
  aside: peeking({ gaze: [1, -0.5] }, "rotate(5)"),
  attentive: peeking({ gaze: [0, -0.4] }, "translate(0 -14)"),
  "look-down": peeking({ gaze: [0.2, 1] }, "translate(0 4)"),
  "talk-half": peeking({ mouth: "half" }),
  "talk-open": peeking({ mouth: "open" }),
  "blink-talk-half": peeking({ mouth: "half", eyes: "closed" }),
  "blink-talk-open": peeking({ mouth: "open", eyes: "closed" }),
};

/**
 * Unescaped, a `#` in the SVG would begin the URL's fragment and cut the image off.
 */
const address = (picture: Picture) => `data:image/svg+xml,${encodeURIComponent(svgFile(picture))}`;

/** Images of their own, so that a call only swaps one for another. */
export const FRAME_ADDRESSES = Object.fromEntries(
  Object.entries(FRAMES).map(([frame, picture]) => [frame, address(picture)]),
) as Readonly<Record<MascotFrame, string>>;
