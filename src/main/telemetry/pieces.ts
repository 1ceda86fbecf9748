import { setImmediate } from "node:timers/promises";

/** How long the main process works on a report before it looks at other things. */
const WORK_MS = 10;

/** Like `map`, for work that takes longer than the main process may stand still. */
export async function mapInPieces<Item, Result>(
  items: Iterable<Item>,
  step: (item: Item) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  let pausedAt = performance.now();
  for (const item of items) {
    results.push(step(item));
    if (performance.now() - pausedAt < WORK_MS) continue;
    await setImmediate();
    pausedAt = performance.now();
  }
  return results;
}
