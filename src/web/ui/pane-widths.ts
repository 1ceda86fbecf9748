// Widths in pixels that the design names (tokens.ts) and the page calculates with, which does not carry all tokens.

export const SIDEBAR_WIDTH = { usual: 264, min: 200, max: 480 };
/** What the page beside the sidebar keeps, if there is room. */
export const MAIN_PANE_MIN_WIDTH = 560;
export const PANEL_MIN_WIDTH = 280;
