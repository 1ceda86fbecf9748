import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";

/** The one caller that all Runtime calls of the page go through; null while there is no connection. */
const runtimeClientStore = createExternalStore<RuntimeCaller | null>(null);

export const currentRuntime = runtimeClientStore.getSnapshot;

/** Hears of each new caller, and of each loss of it. */
export const onRuntimeChange = runtimeClientStore.subscribe;

/** Called by the session controller alone. */
export function setCurrentRuntime(next: RuntimeCaller | null): void {
  if (next !== currentRuntime()) runtimeClientStore.set(next);
}

export function useRuntimeClient(): RuntimeCaller | null {
  return useStore(runtimeClientStore);
}
