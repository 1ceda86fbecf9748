/*
 * Checks the pieces made out of a handled report: fingerprint, tags, contexts, exception and
 * breadcrumbs. The tests build small reports and compare the shaped result with literal values.
 * The table runs one report through tags and contexts together, with the same log finding in each
 * row, so a row also shows where that finding must stay out. The last test writes to shared state,
 * the activity trail and the remembered secrets, and sets up what it needs of both itself.
 */
import { expect, it } from "vitest";
import { rememberSentrySecret } from "../redaction/credential-policy";
import { recordActivity } from "./activity";
import type { HandledReport } from "./contract";
import {
  eventBreadcrumbs,
  handledContexts,
  handledException,
  handledFingerprint,
  handledTags,
} from "./event-shape";

/**
 * The default site is runtime.send and there is no kind, so a detail bound to another site or to a
 * timeout shows up only when a row sets those fields too.
 */
const report = (fields: Partial<HandledReport>): HandledReport => ({
  type: "handled",
  site: "runtime.send",
  code: "internal_error",
  state: null,
  context: { locale: "en", zoom: 1, screen: "unknown" },
  ...fields,
});

it("groups reports by what failed, not by what was said about it", () => {
  // The message and the adapter are set, yet the expected list has neither: they do not split an
  // issue at runtime.send.
  const failed = report({ kind: "protocol", http_status: 500, message: "a", harness_adapter: "codex" });
  expect(handledFingerprint(failed)).toEqual([
    "handled",
    "runtime.send",
    "internal_error",
    "protocol",
    "500",
  ]);
  const listing = handledFingerprint({ ...failed, site: "runtime.list_supported_models" });
  expect(listing.at(-1)).toBe("codex");
});

/**
 * claude stands here three times, with one reason twice. The tag must fold this to
 * not_installed,not_logged_in, while the context must keep all four entries in their order.
 */
const routing = {
  candidates: [
    { id: "claude", reason: "not_installed" },
    { id: "codex", reason: "rate_limited" },
    { id: "claude", reason: "not_logged_in" },
    { id: "claude", reason: "not_installed" },
  ],
} as const;
const marketplace = {
  marketplace_action: "list",
  failure_stage: "fetch",
  failure_kind: "timeout",
  http_status: 503,
} as const;
/**
 * The finding must replace the unknown breakdown in a schedule check, and timed_out_at_ms must not
 * come out in the context.
 */
const timing = {
  client_elapsed_ms: 9,
  server_breakdown: "unknown",
  timed_out_at_ms: 5,
  request_id: 3,
  correlation_id: "0".repeat(32),
} as const;
const wake = {
  timed_out_at_ms: 5,
  client_elapsed_ms: 9,
  link_publication_ms: 2,
  link_publication: "published",
} as const;
const stalled = { kind: "timeout", connection_state: "connected" } as const;
/**
 * The three values belong together: attachment_copy counts only beside invalid_params and
 * unreadable.
 */
const unreadable = {
  code: "invalid_params",
  cause_code: "unreadable",
  attachment_copy: { operation: "open_source", errno: "EACCES" },
} as const;

it.each<[string, Partial<HandledReport>, tags: object, contexts: object]>([
  [
    "the AI apps considered",
    { spawn_routing: { candidates: [...routing.candidates] } },
    { routing_claude: "not_installed,not_logged_in", routing_codex: "rate_limited" },
    {
      spawn_routing: {
        candidates: "claude=not_installed,codex=rate_limited,claude=not_logged_in,claude=not_installed",
      },
    },
  ],
  [
    "the marketplace's own failure",
    { site: "main.marketplace", kind: "transport", http_status: 500, marketplace_failure: marketplace },
    { marketplace_action: "list", failure_stage: "fetch", failure_kind: "timeout", http_status: "503" },
    {},
  ],
  ["nothing of another site", { marketplace_failure: marketplace, wake_record_read: wake }, {}, {}],
  [
    "an unreadable file without a message that may name it",
    unreadable,
    { cause_code: "unreadable" },
    { failure: { cause_code: "unreadable", operation: "open_source", errno: "EACCES" } },
  ],
  [
    "a detail that is out of its bounds not at all",
    {
      site: "voice.brainstorm",
      vad_capture: { cause: "queue_backlog", queue_length: 17, oldest_queued_ms: 0, frames_scored: 0 },
    },
    {},
    {},
  ],
  [
    "where a schedule check stalled",
    { site: "runtime.schedule_check", ...stalled, call_timing: timing },
    { failure_kind: "timeout", connection_state: "connected" },
    {
      call_timing: {
        client_elapsed_ms: 9,
        server_breakdown: "handler",
        runtime_stage_elapsed_ms: 7,
        request_id: 3,
        correlation_id: "0".repeat(32),
      },
    },
  ],
  [
    "where a read after waking stalled",
    { site: "runtime.records_get", ...stalled, call_timing: timing, wake_record_read: wake },
    { failure_kind: "timeout", connection_state: "connected" },
    {
      call_timing: {
        client_elapsed_ms: 9,
        stall_stage: "handler",
        runtime_stage_elapsed_ms: 7,
        recovery_stage: "link_publication",
        link_publication_ms: 2,
        link_publication: "published",
      },
    },
  ],
])("tells %s", (_what, fields, tags, contexts) => {
  // Only the unreadable row passes a message, one with a path in it. Its expected failure context
  // has no message, which shows that the text is held back.
  const message = fields.cause_code === "unreadable" ? "open /home/ana/letter" : undefined;
  expect(handledTags(report(fields))).toStrictEqual(tags);
  expect(handledContexts(report(fields), message, { stage: "handler", elapsed_ms: 7 })).toStrictEqual(
    contexts,
  );
});

it("carries the error's class and its frames", () => {
  const stack = "    at send (app:///assets/main.js:3:14)";
  expect(handledException(report({ error_class: "TypeError", stack }), "")).toMatchObject({
    exception: {
      values: [
        {
          type: "TypeError",
          value: "handled:internal_error",
          stacktrace: {
            frames: [{ function: "send", filename: "app:///assets/main.js", lineno: 3, colno: 14 }],
          },
        },
      ],
    },
  });
  // Without a class and a stack there is no exception at all, rather than one made of fallback
  // values.
  expect(handledException(report({}), "")).toEqual({});
});

it("joins the trails without repeating a breadcrumb, and lets no remembered secret through", () => {
  const forget = rememberSentrySecret("hunter2");
  const timestamp = Date.now() / 1000;
  const crumb = (code: string, field?: string) => ({
    timestamp,
    category: "runtime" as const,
    data: { tool: "spawn", code, ...(field !== undefined && { field }) },
  });
  const twice = crumb("ok");
  const secret = crumb("forbidden", "hunter2");
  // The trail now holds two equal ok crumbs and one forbidden crumb. The report's activity repeats
  // one of each, so merging adds nothing, and the refusal brings the total to four.
  for (const recorded of [twice, { ...twice }, secret]) recordActivity(recorded);
  const refusal = { ...crumb("forbidden"), data: { tool: "spawn", code: "forbidden", field: "a hunter2 b" } };
  // An hour and one second old, so it lies outside the activity window and has no entry in the
  // expected list.
  const old = { ...crumb("ok"), timestamp: timestamp - 3601 };

  // The same values with the properties in another order must still count as equal to a recorded
  // crumb.
  const sameAsTwice = { ...twice, data: { code: "ok", tool: "spawn" } };
  const activity = [sameAsTwice, secret, old];

  const { breadcrumbs } = eventBreadcrumbs({ activity, breadcrumbs: [refusal] }, "");
  // All timestamps are equal, so the order is that of the merge: the refusal first, then the
  // trail. The activity entry loses its field, because a scrubbed value is no plain text there,
  // while the refusal keeps its field with the mark in it.
  expect(breadcrumbs).toEqual([
    { timestamp, category: "runtime", level: "error", data: { ...refusal.data, field: "a [redacted] b" } },
    { timestamp, category: "runtime", level: "info", data: twice.data },
    { timestamp, category: "runtime", level: "info", data: twice.data },
    { timestamp, category: "runtime", level: "error", data: { tool: "spawn", code: "forbidden" } },
  ]);
  forget();
});
