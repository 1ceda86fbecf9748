/*
 * Checks two rules with tables of cases: which models `runsInAutoMode` accepts, and how
 * `modelChangeStatus` makes one state out of a chat's request and its session's status.
 */
import { describe, expect, it } from "vitest";
import { type ModelChangeRequest, modelChangeStatus } from "./change";
import { runsInAutoMode } from "./rules";

// The close cases are in the ending: a date after `claude-haiku-5` changes nothing, but
// `claude-haiku-5-5` is another version and passes.
describe("a model that cannot judge when to ask", () => {
  it.each([
    ["claude-haiku-4-5-20251001", false],
    ["claude-haiku-5", false],
    ["claude-haiku-5-20270101", false],
    ["claude-haiku-5-5", true],
    ["claude-haiku-6", true],
    ["eu.anthropic.claude-haiku-4-5", false],
    ["claude-3-5-haiku-latest", false],
    ["claude-sonnet-4-5", true],
    ["haiku", true],
  ])("%s runs in the mode that asks: %s", (model, runs) => {
    expect(runsInAutoMode("claude", model)).toBe(runs);
    // The same names must pass for another harness, so the rule may not go by the model alone.
    expect(runsInAutoMode("codex", model)).toBe(true);
  });
});

describe("a change of the model", () => {
  const session = { session_id: "s", model: "old", fast: false };
  // Fits the session's id but not its model, so nothing is settled unless `more`, spread last,
  // overrides it.
  const request = (state: ModelChangeRequest["state"], more = {}): ModelChangeRequest => ({
    model: "new",
    sessionId: "s",
    requestId: "r",
    state,
    ...more,
  });
  // Names a third model, so the result tells whether the request or the session's own change won.
  const pending = { model: "other", state: "pending" } as const;
  it.each([
    ["is under way from the first moment on", request("calling"), session, "new changing"],
    ["stays failed", request("failed"), session, "new failed"],
    ["is under way until the session runs the model", request("sent"), session, "new changing"],
    ["is over then", request("sent"), { ...session, model: "new" }, null],
    [
      "is not over while only the speed is missing",
      request("sent", { fast: true }),
      { ...session, model: "new" },
      "new changing",
    ],
    ["of another session is none", request("calling", { sessionId: "t" }), session, null],
    ["asked for elsewhere shows too", null, { ...session, model_change: pending }, "other changing"],
    ["counts before an older one", request("sent"), { ...session, model_change: pending }, "new changing"],
    [
      "is none where only its options change",
      null,
      { ...session, model_change: { ...pending, model: "old", fast: true } },
      null,
    ],
  ])("%s", (_, given, status, expected) => {
    const change = modelChangeStatus(given, status);
    expect(change && `${change.model} ${change.state}`).toBe(expected);
  });
});
