import { expect, it } from "vitest";
import { done, failed as error, eventsOf, type Step, text as wrote } from "./sample-session";
import {
  failureNoticeKey,
  failureReportFields,
  latestBusyRetry,
  sessionStatusDescriptor,
  stoppedByRestart,
  turnDoneAfter,
} from "./session-status";

const log = (...steps: readonly Step[]) => eventsOf(steps);

const text = wrote("Hello");
const busy: Step = ["retrying", { reason: "busy", attempt: 2, next_retry_at: 99, provider: "Maker" }];
const overloaded: Step = ["retrying", { reason: "provider_capacity", attempt: 1, delay_ms: 5 }];

it.each([
  ["running", true, true, false, "status.archived", null],
  ["running", true, false, false, "status.needsYou", null],
  ["failed", false, false, true, "status.paused", "paused"],
  ["failed", false, false, false, "status.stopped", "stopped"],
  ["dead", false, false, false, "status.paused", "paused"],
  ["done", true, false, false, "status.done", null],
  ["done", false, false, false, "status.paused", null, "resumes"],
  ["done", false, false, false, "status.stopped", null, "waits"],
] as const)(
  "describes a session that is %s (needs the person: %s, archived: %s, by restart: %s)",
  (...row) => {
    const [state, needsPerson, archived, byRestart, key, resume, unfinished] = row;
    expect(sessionStatusDescriptor(state, needsPerson, archived, byRestart, unfinished)).toMatchObject({
      key,
      resume,
    });
  },
);

it("tells a retry that is being waited for from one that is over", () => {
  const retry = { reason: "busy", attempt: 2, nextRetryAt: 99, provider: "Maker" };
  expect(latestBusyRetry(log(busy, overloaded))).toEqual(retry);
  expect(latestBusyRetry(log(busy, text, overloaded))).toBeNull();
});

it.each([
  [log(done), 1000, 0, true],
  [log(done), 1001, 0, false],
  [log(done), null, 1, false],
  [log(done, ["session_title", { title: "Invoices" }]), null, 0, true],
  [log(done, text), null, 0, false],
])("knows whether a turn is done (%#)", (events, lastEventAt, afterSeq, expected) => {
  expect(turnDoneAfter(events, { last_event_at: lastEventAt }, afterSeq)).toBe(expected);
});

it("says why a session failed", () => {
  const restarted = log(error("Other"), error("daemon restarted"));
  expect([
    stoppedByRestart(restarted),
    stoppedByRestart(log(error("daemon restarted"), error("Other"))),
  ]).toEqual([true, false]);
  expect(failureReportFields(undefined, restarted)).toEqual({ session_failure_reason: "restart" });
  const failure = { reason: "session_busy", retryable: true };
  expect(failureReportFields({ failure }, log(error("Other")))).toEqual({ runtime_code: "session_busy" });
  expect(
    failureReportFields(
      { failure: { ...failure, reason: "odd" } },
      log(error("x", { code: "harness_error" })),
    ),
  ).toEqual({
    runtime_code: "harness_error",
  });
  const status = { session_id: "s", state: "failed", last_event_at: 1001 } as const;
  expect(failureNoticeKey(status, log(done))).toBe("s:1001");
  expect(failureNoticeKey({ ...status, last_event_at: null }, [])).toBe("");
});
