import type { Harness } from "./protocol/harness";
import type { Unanswered } from "./protocol/status";

// How work goes on that an AI app's usage limit has ended.

type AppUse = Pick<Harness, "id" | "enabled" | "routing_reason" | "quota">;

/** When the AI app can work again, by what it reported itself and by its used-up quotas; null: nobody knows. */
export function engineQuotaReset(
  engine: string,
  harnesses: readonly Pick<Harness, "id" | "quota">[],
  reported: number | null,
): number | null {
  const quota = harnesses.find(({ id }) => id === engine)?.quota;
  const used = [quota?.five_hour, quota?.weekly, quota?.unknown].map((window) =>
    window?.used_percent === 100 ? window.resets_at : null,
  );
  const times = [reported, ...used].filter((time) => typeof time === "number");
  return times.length > 0 ? Math.max(...times) : null;
}

export interface LimitResume {
  /** The AI app that goes on. */
  readonly engine: string;
  /** 0: it can do so now. */
  readonly at: number;
}

/** The AI app that can take the work up first; the one that was at it, where others are no sooner. */
export function soonestAvailableEngine(
  engine: string,
  /** When its limit ends, by its own word. */
  reported: number | null,
  harnesses: readonly AppUse[],
  /** Those that the person works with; null: all. */
  allowed: readonly string[] | null,
): LimitResume | null {
  const isAllowed = (id: string) => allowed === null || allowed.includes(id);
  const own = isAllowed(engine) ? engineQuotaReset(engine, harnesses, reported) : null;
  let soonest: LimitResume | null = own === null ? null : { engine, at: own };
  for (const { id, enabled, routing_reason } of harnesses) {
    if (id === engine || !enabled || !isAllowed(id)) continue;
    const limitEnd = routing_reason === "rate_limited" ? engineQuotaReset(id, harnesses, null) : null;
    const at = routing_reason === "eligible" ? 0 : limitEnd;
    if (at !== null && (soonest === null || at < soonest.at)) soonest = { engine: id, at };
  }
  return soonest;
}

const MOVE_ID = "usage-limit-";

/** Names the move to another AI app that follows a usage limit, by the event that tells of the limit. */
export const limitMoveId = (seq: number): string => `${MOVE_ID}${seq}`;

export const isLimitMove = (request: string): boolean => request.startsWith(MOVE_ID);

/**
 * Whether work goes on by itself that a usage limit ended. `keys`: of the messages with which Mivo had it go on. Where
 * nothing came of the last of them, it is the person's turn.
 */
export function canResumeAfterLimit(unanswered: readonly Unanswered[], keys: readonly string[]): boolean {
  const last = unanswered.at(-1);
  return last?.ending === "rate_limited" && (last.has_begun || !keys.includes(last.key));
}
