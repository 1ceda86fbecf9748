import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { createKeyedStore, useKeyedStore } from "../../stores/keyed-store";
import { onAppDataReset } from "../../stores/lifecycle";

/** A removal of an AI app from an account. While there is one, a list of AI apps does not say what is true. */
interface EngineRemoval {
  /** Names the removal to the Runtime, also when it is tried again. */
  readonly id: string;
  readonly signal: AbortSignal;
  /** Set back by whoever began it. */
  running: boolean;
}

const engineRemovals = createKeyedStore<EngineRemoval>();
onAppDataReset(engineRemovals.clear);

const keyOf = (appScope: string, engineId: string) => JSON.stringify([appScope, engineId]);

/** Begins a removal, or takes up one that did not end; `reuse` false always begins a new one. */
export function beginEngineRemoval(
  appScope: string,
  engineId: string,
  signal: AbortSignal,
  reuse = true,
): EngineRemoval {
  const key = keyOf(appScope, engineId);
  const known = reuse ? engineRemovals.get(key) : undefined;
  const removal = { id: known?.id ?? crypto.randomUUID(), signal, running: true };
  engineRemovals.set(key, removal);
  return removal;
}

/** With an id, ends only that removal. */
export function endEngineRemoval(appScope: string, engineId: string, id?: string): void {
  const key = keyOf(appScope, engineId);
  if (id === undefined || engineRemovals.get(key)?.id === id) engineRemovals.set(key, undefined);
}

export const engineRemoval = (appScope: string, engineId: string): EngineRemoval | undefined =>
  engineRemovals.get(keyOf(appScope, engineId));

export function useEngineRemoval(appScope: string | null, engineId: string): boolean {
  return useKeyedStore(engineRemovals, appScope === null ? null : keyOf(appScope, engineId)) !== undefined;
}

/** Taken before a list of AI apps is asked for: the list then settles the removals that were over by then. */
export function settleEngineRemovals(appScope: string | null): (harnesses: readonly Harness[]) => void {
  if (appScope === null) return () => {};
  const before = engineRemovals.getSnapshot();
  return (harnesses) => {
    const settled = harnesses
      .filter(({ added }) => added !== undefined)
      .map(({ id }) => keyOf(appScope, id))
      .filter((key) => {
        const removal = engineRemovals.get(key);
        return removal && removal === before.get(key) && (!removal.running || removal.signal.aborted);
      });
    engineRemovals.setAll(settled.map((key) => [key, undefined] as const));
  };
}
