/*
 * Checks which errors `sendHandledReport` lets through and what the resulting event says. A hook
 * installed before each test collects events in `events`, and `report` fills in a site and page
 * context so that a case names just what matters to it. The record of settled errors lives in the
 * module under test and is not cleared between tests, so cases must not share error objects by
 * accident.
 */
import type { HandledContext } from "@mivo/shared/report/handled";
import { setAdminTimeoutContext } from "@mivo/shared/report/handled-detail";
import { MivoUpdatedError } from "@mivo/shared/runtime/protocol/errors";
import { afterEach, beforeEach, expect, it } from "vitest";
import { z } from "zod";
import { sendHandledReport } from "./handled";
import { type CrashEvent, installCrashReportHook } from "./page-events";

let events: CrashEvent[] = [];
let removeHook = () => {};
beforeEach(() => {
  events = [];
  // The hook answers `ok: true`, standing in for a client that accepted the event. It is removed
  // after each test, so one test's hook does not collect for the next.
  removeHook = installCrashReportHook((event) => {
    events.push(event);
    return { ok: true };
  });
});
afterEach(() => removeHook());

/**
 * `context` is spread after the default site, so a case can replace `site` with its own.
 */
const report = (error: unknown, context: Partial<HandledContext> = {}) =>
  sendHandledReport(error, { site: "runtime.send", ...context }, () => ({
    locale: "en",
    zoom: 1,
    screen: "settings",
  }));

/**
 * Imitates a refusal that came over JSON-RPC: the top-level `code` is a number, while the name of
 * the refusal sits in `data.code` and the finer reason in `data.details.reason`.
 */
const refused = (code: string, reason?: string) =>
  Object.assign(new Error("refused"), { code: -32602, data: { code, message: "", details: { reason } } });

it.each<[string, unknown, Partial<HandledContext>, isSent: boolean]>([
  ["a fault", new Error("fault"), {}, true],
  ["a thrown text", "fault", {}, true],
  ["what the caller expects", new Error("gone"), { expected: "absent" }, false],
  ["an abort", new Error("failed", { cause: new DOMException("", "AbortError") }), {}, false],
  ["a lost network", new Error("failed", { cause: { code: "ECONNRESET" } }), {}, false],
  ["an unreachable computer", refused("runner_offline"), {}, false],
  ["a missing folder", refused("invalid_params", "cwd_missing"), {}, false],
  ["another wrong argument", refused("invalid_params", "other"), {}, true],
  ["a limit named by the caller", new Error("limit"), { code: "relay_rate_limited" }, false],
  ["a limit named by the cause", new Error("limit", { cause: { code: "login_required" } }), {}, false],
  [
    "a full disk",
    new Error("full"),
    { failure: { kind: "runtime", runtimeCode: "out_of_resources" } },
    false,
  ],
  ["an update of the app", new MivoUpdatedError(), {}, false],
])("reports %s or not", (_what, error, context, isSent) => {
  // Nothing is awaited before the check, so the event has to reach the hook within this call.
  report(error, context);
  expect(events).toHaveLength(isSent ? 1 : 0);
});

it("reports an error once, whatever wraps it later", () => {
  const error = new Error("fault");
  // Negotiation returns before the error is settled, which is why the plain report after it still
  // goes out.
  report(error, { expected: "negotiation" });
  expect(events).toHaveLength(0);
  report(error);
  report(error);
  // The wrapper is a new object, but its cause chain contains the settled `error`, so the count
  // stays at 1.
  report(new Error("outer", { cause: error }));
  expect(events).toHaveLength(1);

  const offline = new Error("offline");
  // Unlike negotiation, this expectation settles the error without sending it. The later report
  // without a context is then suppressed too.
  report(offline, { expected: "offline" });
  report(offline);
  expect(events).toHaveLength(1);
});

const copy = { operation: "open_source", errno: "EACCES" } as const;
const vad = { cause: "queue_backlog", queue_length: 3, oldest_queued_ms: 5, frames_scored: 0 } as const;
const timedOut = new Error("timeout");
// The detail is tied to this very error object and has to be set before the table's case reports
// it; a new error with the same message would not do.
setAdminTimeoutContext(timedOut, { action: "sessions" });

it.each<[string, unknown, Partial<HandledContext>, event: object]>([
  [
    "an unknown code as an internal error",
    new Error("fault"),
    { code: "teapot" },
    { message: "handled:internal_error" },
  ],
  [
    "the class of the error before the caller's",
    new TypeError("fault"),
    { errorClass: "Other", failure: { kind: "transport" } },
    { tags: { error_class: "TypeError", failure_kind: "transport" } },
  ],
  [
    "the fields that did not fit",
    z.strictObject({ title: z.string() }).safeParse({ title: 1 }).error,
    { failure: { kind: "schema", schema: z.strictObject({ title: z.string() }) } },
    { contexts: { failure: { paths: ["title"] } } },
  ],
  [
    "an unreadable attachment without its message",
    new Error("fault"),
    { code: "invalid_params", causeCode: "unreadable", attachmentCopy: copy, message: "/home/ana/letter" },
    { contexts: { failure: { cause_code: "unreadable", ...copy } } },
  ],
  [
    "speech detection at its own site",
    new Error("fault"),
    { site: "voice.brainstorm", vadCapture: vad },
    { contexts: { vad_capture: vad } },
  ],
  [
    "what is known about a timed-out connection",
    timedOut,
    { site: "runtime.runtime_admin", failure: { kind: "timeout" } },
    { tags: { admin_action: "sessions" } },
  ],
  [
    "how a record could not be read",
    Object.assign(new Error("lost"), { code: "SEND_FAILED" }),
    { site: "runtime.records_get" },
    { contexts: { record_read_error: { error_class: "Error", sdk_code: "SEND_FAILED" } } },
  ],
])("tells %s", (_what, error, context, event) => {
  report(error, context);
  // Matching against an array of one also demands exactly one event, while fields of the event
  // that a case does not name are ignored.
  expect(events).toMatchObject([event]);
  // Matters for the attachment case, whose message holds a path ending in that word: the error
  // code may be told, the path may not.
  expect(JSON.stringify(events)).not.toContain("letter");
});
