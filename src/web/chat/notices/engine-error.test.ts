/*
 * Checks what a chat concludes from its session's events: which engine error stands, whether a
 * usage limit shows, whether a desktop was refused, and which texts merely repeat the end of a
 * turn. Each case builds a short log from the steps below and passes it to the function under
 * test, so the order of the steps is what matters.
 */
import { describe, expect, it } from "vitest";
import { eventsOf, failed, type Step, said, text } from "../../stores/sample-session";
import { errorEchoTest } from "../transcript/model/turn-errors";
import { classifyEngineError, findRateLimitNotice } from "./engine-error";
import { metUnsupportedDesktop } from "./unsupported-desktop";

const log = (...steps: readonly Step[]) => eventsOf(steps);

const user = said("Go on", 1);
/**
 * Without an argument the turn ends with no summary, which the usage limit cases tell apart from a
 * summary of their own.
 */
const done = (summary: string | null = null): Step => ["done", { summary }];
const warning: Step = ["warning", { message: "Slow" }];
const limited = (message: string): Step => ["rate_limited", { harness: "codex", resets_at: null, message }];
const error = ({ message = "Broke", ...more }: Parameters<typeof failed>[1] = {}) => failed(message, more);

describe("an AI app's error", () => {
  // A kind of undefined means that no error stands. An error outlasts the end of its turn and a
  // warning, but later text or a new message from the person clears it. Only phase "start" counts
  // as a failed start; "native_resume_start" stays unknown.
  it.each<[kind: string | undefined, ...events: Step[]]>([
    ["unknown", user, text("Well"), error(), done()],
    ["unknown", user, error(), warning],
    ["unknown", user, done(), warning, user, error()],
    [undefined, user, error(), text("Well"), done()],
    [undefined, user, error(), user],
    [undefined, user, error(), done(), user, text("Well"), done()],
    [undefined, user, error({ message: "daemon restarted" })],
    [undefined, user, error({ code: "login_required" })],
    ["unknown", user, ["login_required", { harness: "codex", message: "Sign in" }], user, error()],
    [undefined],
    ["startFailed", error({ phase: "start" })],
    ["unknown", error({ phase: "native_resume_start" })],
    ["claudeAccountMismatch", error({ phase: "start", start_reason: "claude_account_mismatch" })],
    ["modelRefused", error({ code: "unknown_model" })],
    ["signInClash", error({ message: "Another Claude Code process is refreshing the token" })],
  ])("is %s", (kind, ...events) => {
    expect(classifyEngineError(log(...events))?.kind).toBe(kind);
  });

  // The same code is uncertain only while the turn is open: once `done` has come before it, the
  // flag is false. The expected seq of 2 is the error's place after the person's message.
  it("is uncertain when the message may have arrived", () => {
    const lost = error({ code: "delivery_uncertain" });
    expect(classifyEngineError(log(user, lost))).toMatchObject({ uncertain: true, seq: 2, raw: "Broke" });
    expect(classifyEngineError(log(user, done(), lost))).toMatchObject({ uncertain: false });
  });
});

// The notice shows when the summary is missing or repeats the limit's message, even with another
// prefix, spacing or ending. A summary with words of its own hides it, and so does a new message.
it.each<[shown: boolean, ...events: Step[]]>([
  [true, user, limited("API: Limit  reached…"), done("Limit reached")],
  [true, user, limited("Limit reached; try later"), done("Limit reached")],
  [true, user, limited("Limit reached"), done()],
  [false, user, limited("Limit reached"), done("Here is the report")],
  [false, user, limited("Limit reached"), user],
])("shows a usage limit: %s", (shown, ...events) => {
  expect(findRateLimitNotice(log(...events)) !== null).toBe(shown);
});

// An ordinary warning after the refusal does not take it back, a new message does, and a warning
// without the code never counts.
it("tells of a desktop that cannot be controlled until the next message", () => {
  const refused: Step = ["warning", { message: "No", code: "computer_use_unsupported_desktop" }];
  expect([
    metUnsupportedDesktop(log(user, refused, warning, done())),
    metUnsupportedDesktop(log(user, refused, user)),
    metUnsupportedDesktop(log(user, warning)),
  ]).toEqual([true, false, false]);
});

// Line breaks, the "Error:" prefix and the closing punctuation make no difference, but a mere part
// such as "Out" and an empty text are no repeats.
it("tells the texts that only repeat how a turn ended", () => {
  const repeats = errorEchoTest(log(user, error({ message: "Error: Out of credits…" })), false);
  expect(["Out of\ncredits", "Error: Out of credits.", "Out", ""].map(repeats)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  // A usage limit's message counts as an ending too, while a daemon restart does not, just as it
  // is no engine error above.
  expect(errorEchoTest(log(user, limited("Limit"), done()), false)("Limit")).toBe(true);
  expect(errorEchoTest(log(user, error({ message: "daemon restarted" })), false)("daemon restarted")).toBe(
    false,
  );
});
