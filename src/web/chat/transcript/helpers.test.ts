/*
 * Checks three things read from helper sessions: the turn each belongs to, the state its card
 * shows, and the line that names it. The logs are made from sample steps through mergeEvents.
 */
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { expect, it } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../../stores/event-log";
import { done, eventsOf, failed, SESSION, type Step, said, stopped, text } from "../../stores/sample-session";
import { helperSessionState, helperTitle, listHelperSessions } from "./helpers";

const logOf = (steps: readonly Step[]) => mergeEvents(EMPTY_LOG, eventsOf(steps)).log;

// A helper's turn is the number of turn ends at or before its created_at: none by 1500, one by
// 2500, two by 4500. The entry without a parent is dropped, and the reversed input shows that the
// result is sorted by id.
it("places each helper in the turn in which it was started", () => {
  const entry = (session_id: string, created_at: number, parent_session_id: string | null = SESSION) =>
    ({ session_id, created_at, parent_session_id, harness: "claude", state: "done" }) as SessionListEntry;
  const log = logOf([said("One", 1), done, said("Two", 2), done]);
  const sessions = [entry("c", 4500), entry("b", 2500), entry("a", 1500), entry("other", 1, null)];
  const helpers = listHelperSessions(sessions, [SESSION], [log]);
  expect(helpers.map(({ sessionId, turn }) => [sessionId, turn])).toEqual([
    ["a", 0],
    ["b", 1],
    ["c", 2],
  ]);
});

/**
 * Warnings are skipped in the search for how the work ended, so the cancelled row that has one
 * still finds its done event.
 */
const warning: Step = ["warning", { message: "Low on disk space" }];
it.each<[state: SessionState, steps: readonly Step[], shown: string]>([
  ["running", [], "working"],
  ["stalled", [], "working"],
  ["done", [], "done"],
  ["cancelled", [text("Ready"), done, warning, stopped], "done"],
  ["cancelled", [text("I was"), stopped], "stopped"],
  ["failed", [failed("daemon restarted")], "stopped"],
  ["failed", [failed("Odd")], "failed"],
])("calls a helper that is %s after %j %s", (state, steps, shown) => {
  expect(helperSessionState({ state }, logOf(steps))).toBe(shown);
});

/**
 * A blank summary does not count: in the second row the earlier one wins over it, and also over
 * the text.
 */
const summary = (words: string): Step => ["done", { summary: words }];
it.each<[steps: readonly Step[], title: string | null]>([
  [[text("\n---\n## The **dates**  fit\nAll of them"), done], "The dates fit"],
  [[text("Hello"), summary("![A chart](x.png)\n\nmore"), summary(" "), done], "A chart"],
  [[said("Hi", 1)], null],
])("names a helper after what it did: %j", (steps, title) => {
  expect(helperTitle(logOf(steps))).toBe(title);
});
