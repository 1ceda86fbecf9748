/** The operation's result, or null as soon as the signal aborts. */
export function untilAborted<T>(operation: Promise<T>, signal?: AbortSignal): Promise<T | null> {
  if (signal === undefined) return operation;
  return new Promise((resolve, reject) => {
    const stop = () => resolve(null);
    signal.addEventListener("abort", stop, { once: true });
    if (signal.aborted) stop();
    operation
      .then(resolve, (failure) => reject(failure instanceof Error ? failure : new Error(String(failure))))
      .finally(() => signal.removeEventListener("abort", stop));
  });
}
