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
