/*
 * Checks which start failure a Runtime error turns into, and what traces a failure leaves once it
 * is recorded. The second table runs reportFailedResult against a stubbed bridge and reporter,
 * then compares the log line, the number of breadcrumbs and the handled report. Some of its rows
 * carry a path or a name, to show that such text stays out of the log line.
 */
import { activityBreadcrumbs } from "@mivo/shared/report/activity";
import { type HandledContext, installHandledReporter } from "@mivo/shared/report/handled";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { expect, it, vi } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { reportFailedResult, startFailureOf } from "./start-failures";
import type { StartFailure } from "./start-result";

const skillFailure = (code: "path_not_found" | "forbidden", reason: string) => ({
  skillReadError: { code, message: "", details: { reason } },
  skillReadRuntimeVersion: "1.2.3",
});
const folder = { ok: false, kind: "folder", error: "unreadable" } as const;

const CWD_MISSING = { kind: "folder", reason: "cwd_missing" };
// The code alone does not decide: path_not_found means a missing folder with the reason
// launch_cwd, but missing data without a reason.
it.each<[RuntimeErrorData["code"], string | undefined, object]>([
  ["invalid_params", "cwd_missing", CWD_MISSING],
  ["path_not_found", "launch_cwd", { ...CWD_MISSING, skillReadError: { code: "path_not_found" } }],
  ["path_not_found", undefined, { kind: "data" }],
  ["workspace_failed", undefined, { kind: "files" }],
  ["login_required", undefined, { kind: "runtime", error: { code: "login_required" } }],
])("tells from the refusal %s (%s) why no chat has started", (code, reason, failure) => {
  expect(startFailureOf({ code, message: "No", details: { reason } })).toMatchObject(failure);
});

// The last column is the context of the expected report, or null where none may be sent.
it.each<[string, StartFailure, string, Partial<HandledContext> | null]>([
  [
    "a refusal by its code alone",
    {
      ok: false,
      kind: "runtime",
      error: { code: "forbidden", message: "/home/mia", details: { reason: "secret" } },
    },
    "tool=spawn code=forbidden",
    null,
  ],
  [
    "skills with a known reason",
    { ok: false, kind: "files", ...skillFailure("path_not_found", "launch_cwd") },
    "tool=workspace_skills code=path_not_found reason=launch_cwd runtime_version=1.2.3",
    null,
  ],
  [
    "skills with another reason",
    { ok: false, kind: "files", ...skillFailure("forbidden", "Mia's skill") },
    "tool=workspace_skills code=forbidden runtime_version=1.2.3",
    null,
  ],
  [
    "a folder, without what may name it",
    { ...folder, reason: "/home/mia" },
    "tool=resolve_chat_folder code=folder reason=other",
    { site: "chat.resolve_chat_folder", code: "other" },
  ],
  [
    "what was reported already",
    { ...folder, reason: "verify", reported: true },
    "tool=resolve_chat_folder code=folder reason=verify",
    null,
  ],
])("records %s", (_, failure, line, reported) => {
  const telemetry = vi.fn(async () => ({ ok: true }));
  setBridgeSource({ telemetry, features: {} } as never);
  const reporter = vi.fn();
  installHandledReporter(reporter);
  // Breadcrumbs pile up from row to row, so the test compares with the count before instead of a
  // fixed number.
  const before = activityBreadcrumbs().length;

  // The very same object has to come back, not a copy, so that callers can wrap a result in this
  // call.
  expect(reportFailedResult(failure)).toBe(failure);
  expect(telemetry).toHaveBeenCalledWith({ type: "log", message: `start failed: action=chat ${line}` });
  expect(activityBreadcrumbs()).toHaveLength(before + 1);
  // Only the context is compared, not the error. An empty list means that the reporter was not
  // called at all.
  expect(reporter.mock.calls.map(([, context]) => context)).toEqual(reported ? [reported] : []);
  setBridgeSource(null);
});
