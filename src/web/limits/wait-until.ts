interface Wait<T> {
  /** What is waited for, once it is there; undefined until then. Asked at once and whenever a source changes. */
  readonly decide: () => T | undefined;
  readonly sources: readonly ((listener: () => void) => () => void)[];
  /** The answer when the signal aborts or the time is over. */
  readonly otherwise: T;
  readonly signal?: AbortSignal | undefined;
  readonly ms?: number;
}

/** Waits on stores, without asking them again and again. */
export function waitUntil<T>({ decide, sources, otherwise, signal, ms }: Wait<T>): Promise<T> {
  return new Promise((resolve) => {
    const ends: (() => void)[] = [];
    const finish = (answer: T) => {
      for (const end of ends.splice(0)) end();
      resolve(answer);
    };
    const check = () => {
      const answer = signal?.aborted ? otherwise : decide();
      if (answer !== undefined) finish(answer);
    };
    const giveUp = () => finish(otherwise);
    if (ms !== undefined) {
      const timer = setTimeout(giveUp, ms);
      ends.push(() => clearTimeout(timer));
    }
    signal?.addEventListener("abort", giveUp);
    ends.push(() => signal?.removeEventListener("abort", giveUp), ...sources.map((source) => source(check)));
    check();
  });
}
