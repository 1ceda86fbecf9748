import { whenAwake } from "@mivo/shared/runtime/calling/power-epoch";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";
import { hasLeaveGuards, subscribeLeaveGuards } from "../router/leave-guards";

// What makes the page wait before it reads the Runtime's state anew.

interface LoadHold {
  start(): void;
  isHolding(): boolean;
  stop(): void;
}

interface LeaveGuardHold extends Omit<LoadHold, "start"> {
  /** `isReachable`: nothing but the unsaved work is in the way. */
  start(isReachable: boolean): void;
}

const heldByPersonStore = createExternalStore(false);

/** Whether the page could go on if the person saved or gave up what they are writing. */
export const useHeldByPerson = () => useStore(heldByPersonStore);

/** Waits until the person has left the form with unsaved work. */
export function createLeaveGuardHold(release: () => void): LeaveGuardHold {
  let stopWaiting: (() => void) | null = null;
  function stop() {
    stopWaiting?.();
    stopWaiting = null;
    heldByPersonStore.set(false);
  }
  return {
    start(isReachable) {
      heldByPersonStore.set(isReachable);
      stopWaiting ??= subscribeLeaveGuards(() => {
        if (hasLeaveGuards()) return;
        stop();
        release();
      });
    },
    isHolding: () => stopWaiting !== null,
    stop,
  };
}

/** Waits until the computer is awake. */
export function createWakeRecovery(release: () => void): LoadHold {
  let isWaiting = false;
  let stopWaiting = () => {};
  return {
    start() {
      if (isWaiting) return;
      isWaiting = true;
      stopWaiting = whenAwake(() => {
        isWaiting = false;
        release();
      });
    },
    isHolding: () => isWaiting,
    stop() {
      stopWaiting();
      isWaiting = false;
    },
  };
}
