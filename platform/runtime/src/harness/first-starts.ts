import { untilAborted } from "@mivo/shared/values/until-aborted";
import type { AiApp } from "./apps";

export type FirstStarts = ReturnType<typeof createFirstStarts>;

/**
 * At its very first start an AI app makes what all its processes share, such as its database. Where two do so at once,
 * one of them fails: so the first of each app answers before another one starts.
 */
export function createFirstStarts() {
  const over = new Set<AiApp>();
  const underWay = new Map<AiApp, Promise<void>>();
  return {
    isUnderWay: (app: AiApp) => underWay.has(app),
    /** `answered`: the process has made what it needs. Rejects once the signal aborts while another one does so. */
    async start<Process>(
      app: AiApp,
      begin: () => Promise<Process>,
      answered: (process: Process) => Promise<unknown>,
      signal?: AbortSignal,
    ): Promise<Process> {
      for (let first = underWay.get(app); first; first = underWay.get(app)) {
        await untilAborted(first, signal);
        signal?.throwIfAborted();
      }
      const beginning = begin();
      if (!over.has(app)) {
        const settled = beginning
          .then(answered)
          .then(() => void over.add(app))
          .catch(() => {})
          .finally(() => underWay.delete(app));
        underWay.set(app, settled);
      }
      return beginning;
    },
  };
}
