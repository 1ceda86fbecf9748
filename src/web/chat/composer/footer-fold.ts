import { createContext, useContext } from "react";

/** How much of itself each thing under the message box shows. */
interface ComposerFold {
  readonly hint: "full" | "truncated" | "hidden";
  readonly mode: "full" | "icon";
  readonly chip: "full" | "truncated";
}

/** Widths in pixels: the room there is, and what each thing would like to have. */
export interface FooterWidths {
  readonly available: number;
  readonly hint: number;
  readonly mode: number;
  readonly modeIcon: number;
  readonly chip: number;
  /** The chip with little of its model's name. */
  readonly chipMin: number;
}

export const FULL_FOLD: ComposerFold = { hint: "full", mode: "full", chip: "full" };
const TIGHTEST_FOLD: ComposerFold = { hint: "hidden", mode: "icon", chip: "truncated" };

/** From the roomiest to the tightest. */
const FOLDS: readonly ComposerFold[] = [
  FULL_FOLD,
  { hint: "truncated", mode: "full", chip: "full" },
  { hint: "hidden", mode: "full", chip: "full" },
  { hint: "hidden", mode: "icon", chip: "full" },
  TIGHTEST_FOLD,
];

/** With less than that a shortened hint says nothing. */
const SHORT_HINT = 64;
const GAP = 8;

/** The roomiest way to show everything under the message box that fits. */
export function composerFold(widths: FooterWidths): ComposerFold {
  if (widths.available <= 0) return FULL_FOLD;
  return FOLDS.find((fold) => widthOf(fold, widths) <= widths.available) ?? TIGHTEST_FOLD;
}

function widthOf(fold: ComposerFold, widths: FooterWidths): number {
  const hints = { full: widths.hint, truncated: Math.min(widths.hint, SHORT_HINT), hidden: 0 };
  const items = [
    hints[fold.hint],
    fold.mode === "icon" ? widths.modeIcon : widths.mode,
    fold.chip === "truncated" ? widths.chipMin : widths.chip,
  ];
  return items.reduce((sum, width) => (width > 0 ? sum + width + GAP : sum), 0);
}

export const ComposerFoldContext = createContext(FULL_FOLD);

/** For what stands under a message box: how much of itself to show. */
export const useComposerFold = (): ComposerFold => useContext(ComposerFoldContext);
