/*
 * Pins down which errors of the main process become reports, what details they carry, how repeats
 * are grouped, and how the events look. Tables drive the first and third question, with one row
 * per rule. The event tests go through a shared builder that fixes build, launch and held-back
 * count, so a test varies just the report, its details or the log lookup.
 */
import type { HandledReport } from "@mivo/shared/report/contract";
import { expect, it } from "vitest";
import { AccountHttpError } from "../account/api";
import type { MainReportContext } from "../process/errors";
import { TelemetryConfigSchema } from "./config";
import {
  buildMainEvent,
  eventRateKey,
  handledDetailFields,
  type MainReport,
  mainHandledCode,
} from "./event-reports";

/**
 * Parsed instead of written out, so the schema's defaults fill in the rest, such as the
 * "production" environment.
 */
const CONFIG = TelemetryConfigSchema.parse({ version: "1.2.3", platform: "linux", arch: "x64" });
/**
 * The code sits on the outer error, the optional cause below it, which lets a row place a code at
 * either depth.
 */
const coded = (code: string, cause?: unknown) => Object.assign(new Error("failed", { cause }), { code });
const update = (stage: string) => ({ updateFailure: { stage } });

// The rows differ in where a code sits and what the context says. "EACCES" is no code of the
// Runtime, so it is still reported, but as "internal_error". The two update rows share one network
// error: the stage alone decides. The transport pair shows that an expected failure stays silent
// even where a broken transport would be reported.
it.each<[string, unknown, Partial<MainReportContext>, string | undefined]>([
  ["a fault", new Error("x"), {}, "internal_error"],
  ["a code of the Runtime", new Error("x", { cause: coded("forbidden") }), {}, "forbidden"],
  ["a code of the system", coded("EACCES"), {}, "internal_error"],
  ["a lost network", new Error("x", { cause: coded("ECONNREFUSED") }), {}, undefined],
  ["an update that cannot be fetched", coded("ECONNREFUSED"), update("download"), "internal_error"],
  ["an update that cannot be installed", coded("ECONNREFUSED"), update("install"), undefined],
  [
    "a broken transport",
    coded("runtime_unreachable"),
    { failure: { kind: "transport" } },
    "runtime_unreachable",
  ],
  [
    "an expected one",
    coded("runtime_unreachable"),
    { failure: { kind: "transport" }, expected: "offline" },
    undefined,
  ],
  ["an abort", new Error("x", { cause: new DOMException("", "AbortError") }), {}, undefined],
  ["a full disk", coded("ENOSPC"), {}, undefined],
])("reports %s under its code, or not", (_what, error, context, code) => {
  expect(mainHandledCode(error, { site: "main.x", ...context })).toBe(code);
});

it("tells what is known about an error, and leaves out what is not as declared", () => {
  // The refusal is hidden in the cause, and its status 500 must win over the 418 of the context
  // below.
  const refused = new Error("x", { cause: new AccountHttpError(500, "unavailable") });
  // The kind comes from the failure, although both statuses would make it "protocol". The invalid
  // stage, cause code and session id must vanish without taking the valid fields with them.
  const fields = handledDetailFields(
    refused,
    {
      site: "main.account.request",
      failure: { kind: "timeout" },
      httpStatus: 418,
      updateFailure: { stage: "magic" },
      causeCode: "ESECRET",
      sessionId: "../etc",
    },
    "",
  );
  // The stack depends on where the test runs, so it is taken out before the exact comparison.
  const { stack: _, ...facts } = fields;
  expect(facts).toEqual({
    kind: "timeout",
    http_status: 500,
    platform_code: "unavailable",
    error_class: "Error",
  });
});

/**
 * The smallest handled report; a row adds just the fields that its rule looks at.
 */
const handled = (fields: Partial<HandledReport>): HandledReport => ({
  type: "handled",
  site: "main.x",
  code: "internal_error",
  state: null,
  context: { locale: "en", zoom: 1, screen: "unknown" },
  ...fields,
});
/**
 * Used with and without an installer's output, because the exit code counts only when that output
 * is there.
 */
const installFailure = handled({
  site: "update.install",
  update_failure: { stage: "install", install_exit_code: 100 },
});
/**
 * The retry trigger is what the key depends on; the other values merely complete the record.
 */
const proxyResolve = {
  refresh_trigger: "retry",
  arm_power_epoch: 0,
  fire_power_epoch: 0,
  lookup_start_ms: 0,
  deadline_fire_ms: 1,
  started_awake: true,
  pending_lookups: 0,
  deadline_source: "timer",
};

// The boolean says whether a Linux installer's output exists. The same failed installation gets
// the "deb" key with it and the ordinary key without it. The account row ends in its status, 500,
// because such sites are told apart by fingerprint.
it.each<[MainReport, boolean, Partial<MainReportContext>, string]>([
  [handled({}), false, {}, "handled:main.x:internal_error"],
  [installFailure, true, {}, "handled:update.install:deb"],
  [installFailure, false, {}, "handled:update.install:internal_error"],
  [
    handled({ site: "main.proxy.resolve", kind: "timeout" }),
    false,
    { proxyResolve },
    "handled:main.proxy.resolve:internal_error:retry",
  ],
  [
    handled({ site: "main.account.request", http_status: 500 }),
    false,
    {},
    "handled:main.account.request:internal_error:500",
  ],
  [{ type: "quit_bound", windows: "1", tray: "0", resources: "none" }, false, {}, "quit_bound"],
  [
    { type: "runtime_warning", code: "slow", engine: "codex", engine_version: null },
    false,
    {},
    "runtime_warning:slow:codex",
  ],
])("counts reports of one kind together (%#)", (report, hasTail, details, key) => {
  expect(eventRateKey(report, hasTail, details)).toBe(key);
});

/**
 * Two held-back reports are assumed throughout, so a test can see whether the event mentions them.
 */
const build = (report: MainReport, details: Partial<MainReportContext> = {}, lookups = {}) =>
  buildMainEvent({
    report,
    details,
    lookups,
    config: CONFIG,
    dropped: 2,
    launch: { verifiedUserId: "ana", telemetry: true },
  });

it("builds the event of an installation that failed", async () => {
  const installStderr = { text: "E: broken", stderr_dropped_lines: 0 };
  expect(await build(installFailure, { installStderr })).toMatchObject({
    release: "mivo-desktop@1.2.3",
    level: "error",
    message: "handled:internal_error",
    tags: {
      product: "mivo",
      error_site: "update.install",
      update_install_exit_code: "100",
      screen: "unknown",
    },
    user: { id: "ana", ip_address: "{{auto}}" },
    extra: { dropped_since_last_event: 2 },
    contexts: { stderr_tail: installStderr, report: { session_state: "unknown" } },
  });
  // A quit that ran out of time is built on a separate path: no user, and no word of the two
  // held-back reports, hence the exact comparison of extra.
  const quit = await build({ type: "quit_bound", windows: "1", tray: "0", resources: "none" });
  expect(quit).not.toHaveProperty("user");
  expect(quit.extra).toEqual({ windows: "1", tray: "0", resources: "none" });
});

it("tells where a schedule check stalled, or why the log does not say", async () => {
  const check = handled({
    site: "runtime.schedule_check",
    kind: "timeout",
    connection_state: "connected",
    call_timing: {
      client_elapsed_ms: 5,
      server_breakdown: "unknown",
      timed_out_at_ms: 9,
      request_id: 1,
      correlation_id: "0123456789abcdef0123456789abcdef",
    },
  });
  // Builds the same timeout each time and swaps just the log lookup, so the breakdown shows how
  // its answer is read.
  const breakdown = async (recordReadStage: () => Promise<unknown>) =>
    (await build(check, {}, { recordReadStage })).contexts?.call_timing?.server_breakdown;
  expect(await breakdown(async () => ({ stage: "handler", elapsed_ms: 3 }))).toBe("handler");
  // A log that answers with nothing means the request did not arrive; a log that cannot be read,
  // as in the next case, must not be mistaken for that.
  expect(await breakdown(async () => null)).toBe("not_received");
  expect(await breakdown(() => Promise.reject(new Error("unreadable")))).toBe("log_unavailable");
});
