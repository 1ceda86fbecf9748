import { isTransportFailure } from "@mivo/shared/runtime/calling/call-failure";
import { isNotConnected, isTimeoutError } from "@mivo/shared/runtime/calling/connection-errors";

/** A timer that fires this late was held back: the computer slept. */
export const SLEPT_MS = 5000;

/** Counts sleeps and wakes. */
export type PowerEpoch = () => number;

/** Remembers under which conditions a call began, to tell a sleeping computer from a failure. */
export interface DeadlineRecord {
  /** The power epoch at the start. */
  readonly epoch: number;
  /** Notes that the time is up, or the call over, and gives the time. */
  markFired(): number;
  /** When that was; 0 before. */
  firedAt(): number;
  /** Whether the computer's sleep explains the error. */
  interrupted(error: unknown, timedOut?: boolean): boolean;
}

export function armDeadline(powerEpoch: PowerEpoch, ms: number): DeadlineRecord {
  const epoch = powerEpoch();
  const due = Date.now() + ms;
  let firedAt = 0;
  return {
    epoch,
    markFired() {
      firedAt = Date.now();
      return firedAt;
    },
    firedAt: () => firedAt,
    interrupted(error, timedOut = isTimeoutError(error)) {
      if (timedOut) return firedAt >= due + SLEPT_MS;
      return powerEpoch() !== epoch && (isTransportFailure(error) || isNotConnected(error));
    },
  };
}

interface Deadline extends DeadlineRecord {
  /** Aborts with a TimeoutError when the time is up. */
  readonly signal: AbortSignal;
  dispose(): void;
}

/** The time limit of one call to the Runtime. It does not keep the process alive. */
export function createDeadline(
  powerEpoch: PowerEpoch,
  ms: number,
  onFire?: (firedAt: number) => void,
): Deadline {
  const record = armDeadline(powerEpoch, ms);
  const controller = new AbortController();
  const timer = setTimeout(() => {
    const firedAt = record.markFired();
    onFire?.(firedAt);
    controller.abort(new DOMException("The operation was aborted due to timeout", "TimeoutError"));
  }, ms);
  timer.unref();
  return { ...record, signal: controller.signal, dispose: () => clearTimeout(timer) };
}
