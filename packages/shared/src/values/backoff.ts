/** How long to wait before each new try: twice as long as before, up to a limit, until one succeeds. */
export interface Backoff {
  /** The next wait, in milliseconds. */
  next(): number;
  /** Something succeeded: the next wait is the first one again. */
  reset(): void;
}

export function createBackoff(firstMs: number, longestMs: number): Backoff {
  let wait = firstMs;
  return {
    next() {
      const current = wait;
      wait = Math.min(2 * wait, longestMs);
      return current;
    },
    reset() {
      wait = firstMs;
    },
  };
}
