/** Tells whether the person wants less motion, also when that changes. */
export const lessMotion = (): MediaQueryList => matchMedia("(prefers-reduced-motion: reduce)");

export const prefersReducedMotion = (): boolean => lessMotion().matches;
