/** Runs something later; what it gives takes that back. */
export type Schedule = (run: () => void, ms: number) => () => void;

/** By the clock that everybody goes by. */
export const scheduleTimeout: Schedule = (run, ms) => {
  const timer = setTimeout(run, ms);
  return () => clearTimeout(timer);
};
