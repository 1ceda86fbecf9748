import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../../hooks/use-store";
import { setAppApi } from "../../stores/connection";
import { getHarnesses, setHarnessError, setHarnesses } from "../../stores/harnesses";
import { type HarnessRefresh, listHarnesses } from "./harness-list";

export interface HarnessRefreshState {
  /** The AI apps that are being looked at one by one. */
  readonly pending: readonly string[];
  /** Those whose last look failed. */
  readonly failed: readonly string[];
  readonly waits: readonly { readonly id: string; readonly startedAt: number }[];
}

const IDLE: HarnessRefreshState = { pending: [], failed: [], waits: [] };
const harnessRefreshStore = createExternalStore(IDLE);

export const resetHarnessRefreshState = (): void => harnessRefreshStore.set(IDLE);

export function useHarnessRefreshState(): HarnessRefreshState {
  return useStore(harnessRefreshStore);
}

interface HarnessRequest {
  readonly refresh: HarnessRefresh;
  readonly startedAt: number;
  readonly done: Promise<void>;
}

const strengthOf = (refresh: HarnessRefresh): number => (refresh === "check-again" ? 2 : Number(refresh));

interface HarnessRunOptions {
  /** Makes do with a request that is under way and asks for as much. */
  readonly join?: boolean;
  readonly forceCapabilities?: boolean;
  readonly refresh?: boolean;
  /** Called when no request is left. */
  readonly onIdle?: () => void;
}

/** Asks for AI apps one by one, so that a slow one holds up no other. A newer request for an app replaces its older one. */
export function createHarnessRefreshRunner() {
  const requests = new Map<string, HarnessRequest>();

  function showProgress(failed: readonly string[]) {
    const waits = [...requests].map(([id, { startedAt }]) => ({ id, startedAt }));
    harnessRefreshStore.set({ pending: waits.map(({ id }) => id), failed, waits });
  }

  return {
    isPending: (): boolean => requests.size > 0,

    cancel(): void {
      if (requests.size === 0) return;
      requests.clear();
      showProgress(harnessRefreshStore.getSnapshot().failed);
    },

    async run(
      tools: RuntimeCaller,
      isCurrent: () => boolean,
      onAppApi: (level: number) => void,
      ids: readonly string[],
      { join = false, forceCapabilities = false, refresh = true, onIdle }: HarnessRunOptions = {},
    ): Promise<void> {
      const wanted = forceCapabilities ? "check-again" : refresh;

      async function ask(id: string, isLatest: () => boolean) {
        const answer = await listHarnesses(tools, wanted, id);
        if (!isLatest()) return;
        requests.delete(id);
        if (!isCurrent()) return;
        const others = harnessRefreshStore.getSnapshot().failed.filter((other) => other !== id);
        if (answer.ok) {
          setAppApi(answer.data.appApi);
          onAppApi(answer.data.appApi);
          const fresh = answer.data.harnesses.find((harness) => harness.id === id);
          if (fresh) setHarnesses(withHarness(getHarnesses(), fresh));
        } else if (ids.length === 1) setHarnessError(answer.error);
        showProgress(answer.ok ? others : [...others, id]);
        if (requests.size === 0) onIdle?.();
      }

      const running = ids.map((id) => {
        const known = requests.get(id);
        if (join && known && strengthOf(known.refresh) >= strengthOf(wanted)) return known.done;
        const isLatest = () => requests.get(id) === request;
        // The request has to be known before its answer can come.
        const done = Promise.resolve().then(() => ask(id, isLatest));
        const request: HarnessRequest = { refresh: wanted, startedAt: Date.now(), done };
        requests.set(id, request);
        return done;
      });
      showProgress(harnessRefreshStore.getSnapshot().failed.filter((id) => !ids.includes(id)));
      await Promise.all(running);
    },
  };
}

/** The list with this description in the place of the app's earlier one. */
export function withHarness<T extends { readonly id: string }>(
  harnesses: readonly T[],
  fresh: T,
): readonly T[] {
  const index = harnesses.findIndex(({ id }) => id === fresh.id);
  return index < 0 ? [...harnesses, fresh] : harnesses.with(index, fresh);
}
