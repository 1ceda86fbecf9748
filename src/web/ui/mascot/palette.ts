/** The characters' own colours, the same in every theme. */
export const PALETTE = {
  ink: "#3b2430",
  ginger: "#f0883e",
  rust: "#c95a24",
  cream: "#fff4e2",
  coal: "#4b5068",
  lilac: "#b9aed0",
  heather: "#8f81b0",
  mist: "#f0ebf7",
  blush: "#f6b08f",
  rose: "#c9485b",
  tongue: "#e8788a",
  mint: "#9fe0c4",
  amber: "#f2c14e",
  sky: "#a5d3f2",
  pupil: "#2a161f",
  shine: "#ffffff",
} as const;

/** What stands around the characters follows the theme. */
export const THINGS = {
  floor: "var(--color-raised)",
  shell: "var(--color-cat-disc)",
  screen: "var(--color-canvas)",
  cable: "var(--color-control)",
  accent: "var(--color-accent)",
  accentShade: "var(--color-accent-hover)",
  right: "var(--color-success)",
  wrong: "var(--color-danger)",
  breath: "var(--color-secondary)",
  crack: "var(--color-primary)",
} as const;
