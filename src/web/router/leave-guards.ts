import { createSignal } from "@mivo/shared/stores/signal";
import { useSyncExternalStore } from "react";

/** Keeps a person with unsaved work from losing it by accident. */
interface LeaveGuard {
  /** Whether the person stays where they are; the guard may go on to the hash later. */
  readonly move: (hash: string) => boolean;
  /** Whether the guard takes over an action that would discard the work, to run it later or not at all. */
  readonly dispose?: (action: () => void) => boolean;
}

const leaveGuards = new Set<LeaveGuard>();
const guardsChanged = createSignal();

/** Returns what takes the guard away again. */
export function addLeaveGuard(move: LeaveGuard["move"], dispose?: LeaveGuard["dispose"]): () => void {
  const guard: LeaveGuard = { move, dispose };
  leaveGuards.add(guard);
  guardsChanged.emit();
  return () => {
    if (leaveGuards.delete(guard)) guardsChanged.emit();
  };
}

/** Asks the guards in turn; the first that keeps the person settles it. */
export const isKeptFrom = (hash: string): boolean => [...leaveGuards].some((guard) => guard.move(hash));

/** Runs an action that would discard unsaved work, unless a guard takes it over. */
export function runUnlessGuarded(action: () => void): void {
  if (![...leaveGuards].some((guard) => guard.dispose?.(action))) action();
}

export const hasLeaveGuards = (): boolean => leaveGuards.size > 0;

/** Hears of each guard that comes or goes. */
export const subscribeLeaveGuards = guardsChanged.subscribe;

export const useHasLeaveGuard = (): boolean => useSyncExternalStore(subscribeLeaveGuards, hasLeaveGuards);
