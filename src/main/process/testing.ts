import { afterEach, beforeEach, vi } from "vitest";

/** Has time pass only as fast as the process gets to work: a busy computer must not look like a slow service. */
export function passTimeByWork(): void {
  let ticks: NodeJS.Timeout | undefined;
  beforeEach(() => {
    // Where the end of the last test failed, its time may still pass.
    clearInterval(ticks);
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    ticks = setInterval(() => vi.advanceTimersByTime(1), 1);
  });
  afterEach(() => {
    clearInterval(ticks);
    vi.useRealTimers();
  });
}
