/*
 * Checks how usage limits are found in two sources: the error of a refused request and the list of
 * AI apps. The builders make just the fields that the lookups read, and the casts cover the rest.
 * One shared list of apps supplies reset times to both tests, so changing a time there shifts the
 * expected results.
 */
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { expect, it } from "vitest";
import { limitNoticeFromHarnesses, type RefusedWork, rateLimitFromError } from "./rate-limits";

const full = (resets_at: number) => ({ used_percent: 100, resets_at });
const harness = (id: string, routing_reason: string, quota: object = {}) =>
  ({ id, enabled: true, routing_reason, quota: { five_hour: null, weekly: null, ...quota } }) as Harness;

/**
 * Both windows of claude are full, and its expected reset is the later one, 9000. The weekly
 * window of codex stands at 99, so its reset is 2000, not 8000.
 */
const HARNESSES = [
  harness("claude", "rate_limited", { five_hour: full(1000), weekly: full(9000) }),
  harness("codex", "rate_limited", { five_hour: full(2000), weekly: { used_percent: 99, resets_at: 8000 } }),
  harness("cursor", "eligible"),
];

/**
 * The reported 5000 counts just at 100 percent. At 99 it is dropped, and vibe is not in the list
 * above, so its reset stays unknown.
 */
const candidate = (id: string, reason: string, used_percent = 100) => ({
  id,
  eligible: reason === "eligible",
  reason,
  quota: { score: 0, used_percent, resets_at: 5000 },
});
const refusal = (...candidates: readonly object[]) =>
  ({ code: "no_harness_available", message: "", details: { candidates } }) as unknown as RuntimeErrorData;
/**
 * Details of this shape are tried before any candidates, and name the one app by themselves.
 */
const named = { harness: "claude", reason: "rate_limited", resets_at: 10_000 };

// With two limited apps, claude stays at 9000 from the list and codex moves from 2000 to the
// reported 5000; the earlier of the two, 5000, is the result. An app that was not selected rules
// out a limit notice for new work, but not for a continuation.
it.each<[string, RuntimeErrorData, RefusedWork, string | null, object | null]>([
  [
    "another code",
    { ...refusal(candidate("claude", "rate_limited")), code: "forbidden" },
    "chatStart",
    null,
    null,
  ],
  [
    "a named app",
    { ...refusal(), details: named },
    "chatStart",
    null,
    { engines: ["claude"], resetsAt: 10_000 },
  ],
  [
    "the first of several that is back",
    refusal(candidate("claude", "rate_limited"), candidate("codex", "rate_limited")),
    "chatStart",
    null,
    { engines: ["claude", "codex"], resetsAt: 5000 },
  ],
  [
    "a quota that is not full",
    refusal(candidate("vibe", "rate_limited", 99)),
    "chatStart",
    null,
    { engines: ["vibe"], resetsAt: null },
  ],
  [
    "one that can work",
    refusal(candidate("claude", "rate_limited"), candidate("cursor", "eligible")),
    "chatStart",
    null,
    null,
  ],
  [
    "the app that was asked for, whatever others can",
    refusal(candidate("claude", "rate_limited"), candidate("cursor", "eligible")),
    "chatStart",
    "claude",
    { engines: ["claude"], resetsAt: 9000 },
  ],
  [
    "one that is not chosen",
    refusal(candidate("claude", "rate_limited"), candidate("vibe", "not_selected")),
    "firstRun",
    null,
    null,
  ],
  [
    "the same for a chat that goes on",
    refusal(candidate("claude", "rate_limited"), candidate("vibe", "not_selected")),
    "continuation",
    null,
    { engines: ["claude"], resetsAt: 9000 },
  ],
  [
    "one that lacks something",
    refusal(candidate("claude", "rate_limited"), candidate("vibe", "missing_capability")),
    "chatStart",
    null,
    null,
  ],
])("finds the limits behind a refusal: %s", (_, error, work, asked, limit) => {
  expect(rateLimitFromError(error, HARNESSES, work, asked)).toEqual(limit);
});

it("finds the limits in the list of apps, unless one of those that count can work", () => {
  // The first app back decides: the smaller of 9000 and 2000.
  expect(limitNoticeFromHarnesses(HARNESSES, ["claude", "codex"])).toEqual({
    engines: ["claude", "codex"],
    resetsAt: 2000,
  });
  // One eligible app among those asked about is enough for no notice.
  expect(limitNoticeFromHarnesses(HARNESSES, ["claude", "cursor"])).toBeNull();
  // With no apps asked about there is nothing limited, so the result is null and not a limit
  // without apps.
  expect(limitNoticeFromHarnesses(HARNESSES, [])).toBeNull();
});
