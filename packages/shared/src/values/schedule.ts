/** Runs something later; what it gives takes that back. */
export type Schedule = (run: () => void, ms: number) => () => void;
