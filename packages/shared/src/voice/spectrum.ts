/** How loud each of eight bands is, from 0.14 to 1. */
export type Spectrum = readonly number[];

export const LOWEST_LEVEL = 0.14;
/** Silence. */
export const SPECTRUM_FLOOR: Spectrum = Array.from({ length: 8 }, () => LOWEST_LEVEL);
