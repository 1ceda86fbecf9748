import { whenAwake } from "@mivo/shared/runtime/calling/power-epoch";
import { hasLeaveGuards, subscribeLeaveGuards } from "../router/leave-guards";

// What makes the page wait before it reads the Runtime's state anew.

interface LoadHold {
  start(): void;
  isHolding(): boolean;
  stop(): void;
}

/** Waits until the person has left the form with unsaved work. */
export function createLeaveGuardHold(release: () => void): LoadHold {
  let stopWaiting: (() => void) | null = null;
  function stop() {
    stopWaiting?.();
    stopWaiting = null;
  }
  return {
    start() {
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
