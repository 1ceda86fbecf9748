import { expect, test } from "vitest";
import { canResumeAfterLimit, soonestAvailableEngine } from "./limit-resume";
import type { SessionEvent } from "./protocol/events";

const app = (id: string, routing_reason: "eligible" | "rate_limited" | "disabled", resets_at?: number) => ({
  id,
  enabled: true,
  routing_reason,
  quota: resets_at === undefined ? null : { five_hour: { used_percent: 100, resets_at }, weekly: null },
});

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

const OURS = "00000000-0000-4000-8000-000000000001";
const message = (key: string) => ({ type: "user_message", payload: { text: "", attachments: null, key } });
const delivery = (state: string) => ({ type: "message_delivery", payload: { key: OURS, state } });
const TEXT = { type: "text", payload: { text: "" } };

test.each([
  ["the person's message has no answer", [message("theirs")], true],
  ["nothing was asked", [], false],
  ["Mivo's own message has no answer", [message(OURS), delivery("sent")], false],
  ["Mivo's own message was read", [message(OURS), delivery("read")], true],
  ["work followed Mivo's own message", [message(OURS), TEXT], true],
])("knows whether work goes on by itself when %s", (_, events, goesOn) => {
  const turn = events.map((event, index) => ({ ...event, seq: index + 1, at: 0 }) as unknown as SessionEvent);
  expect(canResumeAfterLimit(turn, [OURS])).toBe(goesOn);
});
