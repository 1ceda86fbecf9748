import { PALETTE } from "./palette";

/**
 * Pictures are data, so that one drawing can be part of the page and an image file as well. Corners and line ends
 * are round everywhere.
 */
export interface Picture {
  readonly width: number;
  readonly height: number;
  readonly shape: Shape;
}

export type Shape = PathShape | GroupShape;

/** The attributes of an SVG path, by React's names. */
export interface PathShape {
  readonly d: string;
  readonly fill?: string;
  readonly stroke?: string;
  readonly strokeWidth?: number;
  readonly strokeDasharray?: string;
  readonly pathLength?: number;
}

interface GroupShape {
  readonly shapes: readonly Shape[];
  readonly transform?: string;
  /** For what looks the same in every theme, such as a lit screen. */
  readonly "data-theme"?: "dark";
}

/** A piece of a figure, and what it adds to the outline below all pieces. */
interface Piece {
  readonly body: Shape;
  readonly outline?: Shape;
}

const OUTLINE = 3.2;

export const line = (d: string, stroke: string, width = OUTLINE): PathShape => ({
  d,
  stroke,
  strokeWidth: width,
});

/** Draws so much of the line from its start, in units or, with a length of 1, as a share. */
const beginning = (path: PathShape, drawn: number, pathLength?: number): PathShape => ({
  ...path,
  strokeDasharray: `${drawn} 999`,
  ...(pathLength && { pathLength }),
});

export const placed = (transform: string, ...shapes: readonly Shape[]): Shape => ({ transform, shapes });

/** Draws pieces with one outline around them all and none between them. */
export const joined = (...pieces: readonly Piece[]): Shape => ({
  shapes: [...pieces.flatMap(({ outline }) => outline ?? []), ...pieces.map(({ body }) => body)],
});

export const form = (d: string, fill: string, outline = OUTLINE): Piece => ({
  body: { d, fill },
  outline: line(d, PALETTE.ink, 2 * outline),
});

/** A patch of another colour on what lies under it. */
export const marking = (d: string, fill: string): Piece => ({ body: { d, fill } });

/** A round-ended limb along a line from its free end to where it grows out of the body. */
export const limb = (d: string, thickness: number, fill: string, outlined = 1): Piece => ({
  body: line(d, fill, thickness),
  outline: beginning(line(d, PALETTE.ink, thickness + 2 * OUTLINE), outlined, 1),
});

/** The free end of a limb. */
export const tip = (d: string, thickness: number, fill: string, units: number): Piece => ({
  body: beginning(line(d, fill, thickness), units),
  outline: beginning(line(d, PALETTE.ink, thickness + 2 * OUTLINE), units),
});

export const oval = (x: number, y: number, rx: number, ry = rx): string =>
  `M${x - rx} ${y}a${rx} ${ry} 0 1 0 ${2 * rx} 0a${rx} ${ry} 0 1 0 ${-2 * rx} 0z`;

export const box = (x: number, y: number, width: number, height: number, r: number): string =>
  `M${x + r} ${y}h${width - 2 * r}a${r} ${r} 0 0 1 ${r} ${r}v${height - 2 * r}a${r} ${r} 0 0 1 ${-r} ${r}h${2 * r - width}a${r} ${r} 0 0 1 ${-r} ${-r}v${2 * r - height}a${r} ${r} 0 0 1 ${r} ${-r}z`;

/** The same path on the other side of x = 0. Only for paths of points, without `h`, `v` or small letters. */
export const mirrored = (d: string): string =>
  d.replace(/(-?[\d.]+) (-?[\d.]+)/g, (_, x: string, y: string) => `${-Number(x)} ${y}`);
