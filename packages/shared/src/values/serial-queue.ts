/** Runs asynchronous jobs one after another. A job that fails does so for whoever gave it, and the next one runs. */
export function createSerialQueue(): <Result>(job: () => Promise<Result>) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve();
  return (job) => {
    const result = last.then(job);
    last = result.catch(() => {});
    return result;
  };
}

/**
 * Runs one job again and again without ever overlapping. While a run waits to start, further calls join it:
 * any number of calls during one run cause exactly one more. As nobody in particular asked for a run, its failure goes
 * to `report`, and the runs themselves never fail.
 */
export function createCoalescedRun(
  job: () => Promise<void>,
  report: (error: unknown) => void,
): () => Promise<void> {
  const enqueue = createSerialQueue();
  let waiting: Promise<void> | undefined;
  return () => {
    waiting ??= enqueue(() => {
      waiting = undefined;
      return job();
    }).catch(report);
    return waiting;
  };
}
