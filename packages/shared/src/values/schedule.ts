/** The system's timers run at once when they are to wait for longer. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Runs something later; what it gives takes that back. */
export type Schedule = (run: () => void, ms: number) => () => void;

/** By the clock that everybody goes by. */
export const scheduleTimeout: Schedule = (run, ms) => {
  const timer = setTimeout(run, ms);
  return () => clearTimeout(timer);
};
