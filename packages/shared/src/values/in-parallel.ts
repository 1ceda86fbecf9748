/** Runs for each item, at most so many at once, and gives the results in the items' order; null once it was aborted. */
export async function inParallel<Item, Result>(
  items: readonly Item[],
  atOnce: number,
  run: (item: Item) => Promise<Result>,
  signal?: AbortSignal,
): Promise<readonly Result[] | null> {
  const results = new Array<Result>(items.length);
  const rest = items.entries();
  async function work(): Promise<void> {
    for (const [index, item] of rest) {
      if (signal?.aborted) return;
      results[index] = await run(item);
    }
  }
  await Promise.all(Array.from({ length: Math.min(atOnce, items.length) }, work));
  return signal?.aborted ? null : results;
}

/** Runs jobs as they come, at most so many at once; the others wait for their turn. */
export function createParallelQueue(atOnce: number): <Result>(job: () => Promise<Result>) => Promise<Result> {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (job) => {
    if (running < atOnce) running += 1;
    else await new Promise<void>((begin) => void waiting.push(begin));
    try {
      return await job();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
