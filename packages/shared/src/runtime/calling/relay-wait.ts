import { z } from "zod";
import { createExternalStore } from "../../stores/external-store";
import { pause } from "../../values/pause";
import { RelayRefusalSchema } from "../protocol/errors";
import type { ToolResult } from "./call";
import { abortError } from "./call-failure";

// The relay takes only so many calls at a time. A call that it turned away waits and is sent again.

/** Tries after the first. */
export const RELAY_RETRIES = 2;
const MAX_DELAY_MS = 60_000;

const waits = createExternalStore<readonly number[]>([]);

/** When each wait that is under way ends, in milliseconds since the epoch. */
export const relayWaits = { getSnapshot: waits.getSnapshot, subscribe: waits.subscribe };

/** Shows a wait; returns what takes it away. */
export function addRelayWait(endsAt: number): () => void {
  waits.set([...waits.getSnapshot(), endsAt]);
  let isShown = true;
  return () => {
    const shown = waits.getSnapshot();
    const index = isShown ? shown.indexOf(endsAt) : -1;
    isShown = false;
    if (index >= 0) waits.set(shown.toSpliced(index, 1));
  };
}

/** Shows no wait any more: what waits now waits for a connection that is given up. */
export function clearRelayWaits(): void {
  if (waits.getSnapshot().length > 0) waits.set([]);
}

/** True once the time has passed, false as soon as the signal aborts. */
export async function waitForRelay(ms: number, signal?: AbortSignal): Promise<boolean> {
  if (signal?.aborted) return false;
  const removeWait = addRelayWait(Date.now() + ms);
  const hasPassed = await pause(ms, signal);
  removeWait();
  return hasPassed;
}

/** `retry` counts from 0. */
export const relayRetryDelay = (retryAfterMs: number | undefined, retry: number): number =>
  Math.min(retryAfterMs ?? 1000 * 2 ** retry, MAX_DELAY_MS);

const RelayRetryMetaSchema = z.object({
  retryAfterMs: z.number().min(0).optional(),
  relayHttpRateLimit: z.literal(true).optional(),
});

/** For how long the relay wants to be left alone. */
export const retryAfterOf = (result: ToolResult): number | undefined =>
  RelayRetryMetaSchema.safeParse(result._meta).data?.retryAfterMs;

const isRateLimited = (result: ToolResult): boolean =>
  result.isError === true &&
  RelayRefusalSchema.safeParse(result.structuredContent).data?.error.data.code === "relay_rate_limited";

/** Waits for the relay and sends again, at most twice; whoever refreshes first waits itself. */
export async function retryRelayRateLimit(
  result: ToolResult,
  redispatch: () => Promise<ToolResult>,
  signal?: AbortSignal,
  refreshBeforeRelayRetry = false,
): Promise<ToolResult> {
  if (refreshBeforeRelayRetry) return result;
  let latest = result;
  for (let retry = 0; retry < RELAY_RETRIES && isRateLimited(latest); retry++) {
    const hasWaited = await waitForRelay(relayRetryDelay(retryAfterOf(latest), retry), signal);
    if (!hasWaited) throw abortError("The Runtime request was cancelled");
    latest = await redispatch();
  }
  return latest;
}
