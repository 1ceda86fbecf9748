/*
 * Checks how a missing sign-in is read from session events, first over a whole list, then over the
 * last finished turn and what follows it. Small builders make bare events, and numbered gives them
 * their order and times before they reach the detectors. The time found that way is what
 * enginesNeedingLogin weighs against later sign-ins.
 */
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { expect, it } from "vitest";
import { detectLoginRequired, detectRecentLoginRequired } from "./login-detection";
import { enginesNeedingLogin } from "./missed-sign-ins";

const event = (type: SessionEvent["type"], payload: object) =>
  ({ type, payload, at: 0, seq: 0 }) as SessionEvent;
const text = (reply: string) => event("text", { text: reply });
const toolCall = event("tool_call", { call_id: "c", tool: "Bash", input: "" });
const required = event("login_required", { harness: "codex", message: "Sign in" });
const error = (message: string, code: string | null = null) => event("error", { message, code });
const done = event("done", { summary: null });
/**
 * Times follow the position in steps of 100, so the second event is at 200.
 */
const numbered = (events: readonly SessionEvent[]) =>
  events.map((one, index) => ({ ...one, seq: index + 1, at: (index + 1) * 100 }) as SessionEvent);

// Text pieces are joined before they are judged. The long reply has 15 + 386 = 401 characters, one
// over the limit of 400. Later text takes back a login_required event, but not an error.
it.each<[string, readonly SessionEvent[], string | null]>([
  [
    "a reply that is only the notice",
    [text("Invalid API key"), text(" · log in")],
    "Invalid API key · log in",
  ],
  ["a reply that came after work", [toolCall, text("Invalid API key")], null],
  ["a reply of several lines", [text("Invalid API key\nis what the page says")], null],
  ["a long reply", [text(`Invalid API key${"!".repeat(386)}`)], null],
  ["an event", [required], "Sign in"],
  ["an event that the app got over", [required, text("Here you are")], null],
  ["an error, whatever follows", [error("Codex is not logged in"), text("Well")], "Codex is not logged in"],
  ["an error with the code", [error("No", "login_required")], "No"],
  ["another error", [error("Disk full")], null],
])("reads %s", (_case, events, raw) => {
  expect(detectLoginRequired(numbered(events))?.raw ?? null).toBe(raw);
});

it("goes by the last finished turn and what came after, and by later sign-ins", () => {
  // The walk back stops at the second done from the end, so the error before it is not read.
  const old = numbered([error("Invalid API key"), done, text("Fine"), done]);
  expect(detectRecentLoginRequired(old)).toBeNull();
  const recent = numbered([done, error("Invalid API key"), done]);
  expect(detectRecentLoginRequired(recent)?.at).toBe(200);

  const missed = new Map([["a", 200]]);
  const sessions = [{ session_id: "a", harness: "claude" }, undefined];
  // 200 is later than 199, so the sign-in is still missing; one made at 200 itself settles it, as
  // the comparison is strict.
  expect([...enginesNeedingLogin(missed, sessions, { claude: 199 })]).toEqual(["claude"]);
  expect([...enginesNeedingLogin(missed, sessions, { claude: 200 })]).toEqual([]);
});
