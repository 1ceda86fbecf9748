import { type Schedule, scheduleTimeout } from "./schedule";

interface Wait<T, Otherwise> {
  /** What is waited for, once it is there; undefined until then. Asked at once and whenever a source tells. */
  readonly decide: () => T | undefined;
  readonly sources: readonly ((listener: () => void) => () => void)[];
  /** The answer when the signal aborts or the time is over. */
  readonly otherwise: Otherwise;
  readonly signal?: AbortSignal | null | undefined;
  readonly ms?: number;
  readonly schedule?: Schedule;
}

/** Waits for something to become true, without asking for it again and again. */
export function waitUntil<T, Otherwise = T>({
  decide,
  sources,
  otherwise,
  signal,
  ms,
  schedule = scheduleTimeout,
}: Wait<T, Otherwise>): Promise<T | Otherwise> {
  return new Promise((resolve) => {
    const ends: (() => void)[] = [];
    const finish = (answer: T | Otherwise) => {
      for (const end of ends.splice(0)) end();
      resolve(answer);
    };
    const giveUp = () => finish(otherwise);
    const check = () => {
      if (signal?.aborted) return giveUp();
      const answer = decide();
      if (answer !== undefined) finish(answer);
    };
    if (ms !== undefined) ends.push(schedule(giveUp, ms));
    signal?.addEventListener("abort", giveUp);
    ends.push(() => signal?.removeEventListener("abort", giveUp), ...sources.map((source) => source(check)));
    check();
  });
}
