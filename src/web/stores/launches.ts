import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { isEndedState } from "./session-status";

/**
 * One start of a session's work. Statuses of the time before may still arrive while it runs, so an ended state is
 * no proof that this start failed.
 */
export interface LaunchEntry {
  /** The Runtime has taken it. */
  accepted: boolean;
  /** The session was seen open since. */
  opened: boolean;
  lastEventAt: number | null;
  /**
   * "observed": the session ended before the start was taken, so the start did not take. "ambiguous": it ended
   * after it was seen open or taken, which may or may not be this start.
   */
  stop?: "observed" | "ambiguous" | undefined;
  acknowledge(): void;
}

interface Launch {
  readonly entry: LaunchEntry;
  readonly result: Promise<unknown>;
}

const launches = new Map<string, Launch>();

/** Starts the session's work, or joins the start that is under way. */
export function launchOnce<T>(
  sessionId: string,
  lastEventAt: number | null,
  run: (entry: LaunchEntry) => Promise<T>,
): Promise<T> {
  const current = launches.get(sessionId);
  // One session is always started by the same kind of work.
  if (current) return current.result as Promise<T>;
  const entry: LaunchEntry = {
    accepted: false,
    opened: false,
    lastEventAt,
    acknowledge() {
      entry.accepted = true;
      entry.stop = undefined;
    },
  };
  const result = Promise.resolve()
    .then(() => run(entry))
    .finally(() => {
      if (!entry.accepted && launches.get(sessionId)?.entry === entry) launches.delete(sessionId);
    });
  launches.set(sessionId, { entry, result });
  return result;
}

export const launchAccepted = (sessionId: string): boolean =>
  launches.get(sessionId)?.entry.accepted === true;

export function launchStopped(sessionId: string): boolean {
  const entry = launches.get(sessionId)?.entry;
  return entry?.accepted === true && entry.stop !== undefined;
}

/**
 * For a state that is about to be read: says afterwards whether it may still be applied, and settles by it what
 * was unclear about the start.
 */
export function launchObserver(sessionId: string): (state: SessionState) => boolean {
  const entry = launches.get(sessionId)?.entry;
  const accepted = entry?.accepted;
  return (state) => {
    if (launches.get(sessionId)?.entry !== entry || entry?.accepted !== accepted) return false;
    if (!entry) return true;
    if (!isEndedState(state)) {
      if (entry.stop === "ambiguous") entry.stop = undefined;
    } else if (entry.accepted) launches.delete(sessionId);
    return true;
  };
}

export function noteLaunchState(sessionId: string, state: SessionState, lastEventAt: number | null): void {
  const entry = launches.get(sessionId)?.entry;
  if (!entry) return;
  const before = entry.lastEventAt;
  if (lastEventAt !== null && before !== null && lastEventAt < before) return;
  entry.lastEventAt = lastEventAt ?? before;
  if (!isEndedState(state)) {
    entry.opened = true;
    return;
  }
  const isNewer = lastEventAt !== null && before !== null && lastEventAt > before;
  if (!entry.accepted && isNewer) entry.stop = "observed";
  else if (entry.stop !== "observed" && (entry.opened || entry.accepted)) entry.stop = "ambiguous";
}

export function dropLaunch(sessionId: string): void {
  launches.delete(sessionId);
}

export const clearLaunches = (): void => launches.clear();
