/**
 * Runs asynchronous jobs one after another. A job that fails gives nothing and does not stop the next; whoever needs
 * its failure deals with it in the job.
 */
export function createSerialQueue(): <Result>(job: () => Promise<Result>) => Promise<Result | undefined> {
  let last: Promise<unknown> = Promise.resolve();
  return (job) => {
    const result = last.then(job).catch(() => undefined);
    last = result;
    return result;
  };
}

/**
 * Runs one job again and again without ever overlapping. While a run waits to start, further calls join it:
 * any number of calls during one run cause exactly one more.
 */
export function createCoalescedRun(job: () => Promise<void>): () => Promise<void> {
  const enqueue = createSerialQueue();
  let waiting: Promise<void> | undefined;
  return () => {
    waiting ??= enqueue(() => {
      waiting = undefined;
      return job();
    });
    return waiting;
  };
}
