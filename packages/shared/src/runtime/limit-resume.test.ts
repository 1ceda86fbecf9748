/*
 * Checks two decisions about work that a usage limit ended: which AI app can go on first and when,
 * and whether work resumes without the person. Both go through pure functions fed by tables, with
 * claude as the app that was at work.
 */
import { expect, test } from "vitest";
import { canResumeAfterLimit, soonestAvailableEngine } from "./limit-resume";

/**
 * Without resets_at the quota is null, so a rate-limited app gives no time. With it, used_percent
 * is exactly 100, the one value at which engineQuotaReset counts the end of a window.
 */
const app = (id: string, routing_reason: "eligible" | "rate_limited" | "disabled", resets_at?: number) => ({
  id,
  enabled: true,
  routing_reason,
  quota: resets_at === undefined ? null : { five_hour: { used_percent: 100, resets_at }, weekly: null },
});

// With 900 reported and 950 in its own quota, claude waits for the later time, 950. Codex takes
// over only when strictly sooner: 800 wins, while 900 is a tie and stays with claude.
test.each([
  ["its own limit ends at a time that it told", 900, [], null, { engine: "claude", at: 900 }],
  [
    "its own quota lasts longer",
    900,
    [app("claude", "rate_limited", 950)],
    null,
    { engine: "claude", at: 950 },
  ],
  ["another one has use left", 900, [app("codex", "eligible")], null, { engine: "codex", at: 0 }],
  [
    "the person does not want the other",
    900,
    [app("codex", "eligible")],
    ["claude"],
    { engine: "claude", at: 900 },
  ],
  [
    "another one is back no sooner",
    900,
    [app("codex", "rate_limited", 900)],
    null,
    { engine: "claude", at: 900 },
  ],
  [
    "another one is back sooner",
    900,
    [app("codex", "rate_limited", 800)],
    null,
    { engine: "codex", at: 800 },
  ],
  [
    "only the other's limit is known",
    null,
    [app("codex", "rate_limited", 800)],
    null,
    { engine: "codex", at: 800 },
  ],
  ["nobody knows", null, [app("codex", "rate_limited"), app("vibe", "disabled")], null, null],
] as const)("finds who goes on first when %s", (_, reported, harnesses, allowed, soonest) => {
  expect(soonestAvailableEngine("claude", reported, harnesses, allowed)).toEqual(soonest);
});

const OURS = "ours";

test.each([
  ["the person's message has no answer", { key: "theirs" }, true],
  ["something else ended the work", { key: "theirs", ending: "failed" }, false],
  ["nothing came of Mivo's own message", { key: OURS }, false],
  ["work followed Mivo's own message", { key: OURS, has_begun: true }, true],
] as const)("knows whether work goes on by itself when %s", (_, last, goesOn) => {
  // The spread comes last so that a row can override ending or has_begun; otherwise the message
  // stays rate_limited and not begun.
  const unanswered = [{ ending: "rate_limited", has_begun: false, ...last }] as const;
  expect(canResumeAfterLimit(unanswered, [OURS])).toBe(goesOn);
});

test("has nothing go on by itself that was answered", () => expect(canResumeAfterLimit([], [])).toBe(false));
