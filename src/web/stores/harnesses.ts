import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { FenceLack, Harness } from "@mivo/shared/runtime/protocol/harness";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { waitUntil } from "@mivo/shared/values/wait-until";
import { useStore } from "../hooks/use-store";
import { currentRuntime, onRuntimeChange } from "./current-runtime";

// The AI apps as the Runtime last told of them.

interface HarnessState {
  readonly harnesses: readonly Harness[];
  /** Why the last listing failed. */
  readonly error: RuntimeErrorData | null;
  /** A list has arrived, be it one that was stored. */
  readonly loaded: boolean;
}

const NOT_LOADED: HarnessState = { harnesses: [], error: null, loaded: false };

const harnessStore = createExternalStore(NOT_LOADED);
/** By id: the last description that knew whether the app is installed. */
const installedHarnessesStore = createExternalStore<ReadonlyMap<string, Harness>>(new Map());
const discoveryDelayedStore = createExternalStore(false);
/** What the computer lacks to keep the folders of limits from every program. */
const fenceLackStore = createExternalStore<FenceLack | null>(null);

/** Until then, whoever must know the AI apps waits for their list. */
let harnessRetryAt: number | null = null;

onRuntimeChange(() => {
  if (currentRuntime() === null) setDiscoveryDelayed(false);
  else if (getHarnessState().error) setHarnessError(null);
});

export function setHarnesses(harnesses: readonly Harness[]): void {
  harnessRetryAt = null;
  harnessStore.set({ harnesses, error: null, loaded: true });
  const known = harnesses.filter(({ installed }) => installed !== null);
  if (known.length > 0)
    installedHarnessesStore.set(
      new Map([
        ...installedHarnessesStore.getSnapshot(),
        ...known.map((harness) => [harness.id, harness] as const),
      ]),
    );
}

/** Keeps the list. */
export function setHarnessError(error: RuntimeErrorData | null): void {
  harnessStore.set({ ...getHarnessState(), error });
}

export const getHarnessState = harnessStore.getSnapshot;
export const getHarnesses = (): readonly Harness[] => getHarnessState().harnesses;
export const findHarness = (id: string | null | undefined) =>
  getHarnesses().find((harness) => harness.id === id);
export const subscribeHarnesses = harnessStore.subscribe;

export function useHarnesses(): HarnessState {
  return useStore(harnessStore);
}

export function useInstalledHarnesses(): ReadonlyMap<string, Harness> {
  return useStore(installedHarnessesStore);
}

export function setHarnessRetryAt(time: number | null): void {
  harnessRetryAt = time;
}

/** Ends when a list of AI apps arrives, or when waiting for one is over. */
export async function waitForHarnessRetry(): Promise<void> {
  const ms = (harnessRetryAt ?? 0) - Date.now();
  if (ms <= 0) return;
  const decide = () => (harnessRetryAt === null ? true : undefined);
  await waitUntil({ decide, sources: [subscribeHarnesses], otherwise: false, ms });
}

/** The Runtime puts off looking for AI apps because the computer is short of memory. */
export function setDiscoveryDelayed(delayed: boolean): void {
  if (delayed !== discoveryDelayedStore.getSnapshot()) discoveryDelayedStore.set(delayed);
}

export function useDiscoveryDelayed(): boolean {
  return useStore(discoveryDelayedStore);
}

export function setFenceLack(lack: FenceLack | null): void {
  if (lack !== fenceLackStore.getSnapshot()) fenceLackStore.set(lack);
}

export function useFenceLack(): FenceLack | null {
  return useStore(fenceLackStore);
}

export function resetHarnesses(): void {
  setFenceLack(null);
  setDiscoveryDelayed(false);
  harnessStore.set(NOT_LOADED);
  harnessRetryAt = null;
  installedHarnessesStore.set(new Map());
}
