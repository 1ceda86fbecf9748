/*
 * Exercises the predicates that sort Runtime failures into expected refusals, lost connections,
 * timeouts and cancellations. Two small builders supply the input: one makes the plain refusal
 * record, the other an Error carrying the client's text code. The first group feeds refusals to
 * the checks on code and details, the second feeds errors, abort signals and connection states to
 * the transport checks. Most cases sit beside a near miss that differs in one condition.
 */
import { describe, expect, it } from "vitest";
import {
  abortedByCaller,
  connectionLossTracker,
  isExpectedModelRefusal,
  isHarnessNotSelected,
  isLostRecordConnection,
  isNotConnected,
  isOwnershipRefusal,
  isRuntimeUnavailableHttp,
  isTimeoutError,
  type RuntimeErrorData,
  resumeRefusalReason,
  runnerFolderRefusal,
} from "./errors";

/**
 * Without details the spread adds nothing, so the record has no `details` key at all.
 */
const refusal = (code: RuntimeErrorData["code"], details?: Record<string, unknown>): RuntimeErrorData => ({
  code,
  message: "No",
  ...(details && { details }),
});

/** An error as the MCP client raises it. */
const clientError = (code: string, data?: object) => Object.assign(new Error("failed"), { code, data });

describe("a refusal", () => {
  it("names the folder that another computer refused, where code and kind agree", () => {
    const evidence = (kind: string, folder = "/a") => ({ host: "studio", cwd_refusal: { folder, kind } });
    const body = "errors.command.runner_cwd_missing.body";
    expect(runnerFolderRefusal(refusal("invalid_params", evidence("missing")))).toEqual({
      folder: "/a",
      computer: "studio",
      body,
    });
    // The evidence is well formed here, but a folder of kind `not_allowed` counts only under the
    // code `cwd_not_allowed`; the next line crosses the pair the other way.
    expect(runnerFolderRefusal(refusal("invalid_params", evidence("not_allowed")))).toBeNull();
    expect(runnerFolderRefusal(refusal("cwd_not_allowed", evidence("missing")))).toBeNull();
    // The schema takes folders of up to 4096 characters, so 4097 voids the whole evidence although
    // code and kind agree.
    expect(runnerFolderRefusal(refusal("invalid_params", evidence("missing", "a".repeat(4097))))).toBeNull();
    expect(runnerFolderRefusal("No")).toBeNull();
  });

  it("to resume says whether it concerns the session's owner", () => {
    const scratch = resumeRefusalReason(refusal("forbidden", { reason: "scratch_workspace" }));
    expect(scratch).toBe("scratch_workspace");
    expect(isOwnershipRefusal(scratch)).toBe(false);
    expect(isOwnershipRefusal("app_account_mismatch")).toBe(true);
    // The reason is a known one, but it is read only from a `forbidden` refusal.
    expect(resumeRefusalReason(refusal("invalid_state", { reason: "scratch_workspace" }))).toBeUndefined();
  });

  const warming = refusal("invalid_state", { reason: "catalog_warming", harness: "claude" });
  const outdated = refusal("harness_not_installed", { reason: "opencode_update_required", harness: "oc" });
  // Memory pressure is accepted before adapter or arguments matter. A warming catalog without an
  // adapter needs a matching harness and a text `session_id`; with an adapter, only `antigravity`
  // passes, which is why `claude` fails despite matching arguments.
  it.each([
    ["short of memory", refusal("internal_error", { discovery_delay: "memory_pressure" }), "codex", {}, true],
    ["warming Antigravity", warming, "antigravity", {}, true],
    ["warming, for a session", warming, undefined, { session_id: "s", harness: "claude" }, true],
    ["warming, another app", warming, undefined, { session_id: "s", harness: "codex" }, false],
    ["warming, without a session", warming, undefined, { harness: "claude" }, false],
    ["warming, another adapter", warming, "claude", { session_id: "s", harness: "claude" }, false],
    ["outdated OpenCode", outdated, "opencode", { harness: "oc" }, true],
    ["outdated, another app", outdated, undefined, { harness: "claude" }, false],
    ["anything else", refusal("internal_error"), undefined, {}, false],
  ])("to list models is expected or not: %s", (_case, error, adapter, args, expected) => {
    expect(isExpectedModelRefusal(error, adapter, args)).toBe(expected);
  });

  it("tells an AI app that was not selected from one that cannot be had", () => {
    const candidate = (reason: string) => ({ candidates: [{ id: "claude", eligible: false, reason }] });
    expect(isHarnessNotSelected({ harness: "claude" })).toBe(true);
    // A named harness counts only while `reason` is absent; the candidates form below needs the
    // reason `not_selected` instead.
    expect(isHarnessNotSelected({ harness: "claude", reason: "rate_limited" })).toBe(false);
    expect(isHarnessNotSelected(candidate("not_selected"))).toBe(true);
    expect(isHarnessNotSelected(candidate("rate_limited"))).toBe(false);
  });
});

describe("a failed call", () => {
  it("timed out, lost its connection, or was ended by the person", () => {
    const timeout = new DOMException("late", "TimeoutError");
    expect([timeout, clientError("REQUEST_TIMEOUT"), new Error("late")].map(isTimeoutError)).toEqual([
      true,
      true,
      false,
    ]);
    expect([new Error("Not connected"), clientError("CONNECTION_CLOSED")].every(isNotConnected)).toBe(true);
    expect(abortedByCaller(AbortSignal.abort(timeout))).toBe(false);
    // An abort without a reason gets an AbortError, so it counts as the caller's, unlike the
    // TimeoutError above.
    expect(abortedByCaller(AbortSignal.abort())).toBe(true);
    expect(abortedByCaller(undefined)).toBe(false);
  });

  // Status 502 suffices with an empty text, whereas 500 depends on the text containing
  // `runtime_unreachable`.
  it.each([
    [502, "", true],
    [500, "runtime_unreachable", true],
    [500, "other", false],
  ])("with the HTTP status %i and the text %j", (status, text, unavailable) => {
    expect(isRuntimeUnavailableHttp(clientError("CLIENT_HTTP_NOT_IMPLEMENTED", { status, text }))).toBe(
      unavailable,
    );
  });

  it("counts as lost once the connection was replaced or is reconnecting", () => {
    let epoch = 1;
    let state: "connected" | "reconnecting" = "connected";
    const tracker = connectionLossTracker({ connectionEpoch: () => epoch, connectionState: () => state });
    expect(tracker.lost()).toBe(false);
    state = "reconnecting";
    expect(tracker.lost()).toBe(true);
    state = "connected";
    // The tracker kept epoch 1 from its creation, so 2 means a loss even though the state reads
    // connected again. Reconnecting alone is not remembered: back at connected with epoch 1,
    // `lost()` would be false.
    epoch = 2;
    expect(tracker.timedOutAfterLoss(clientError("REQUEST_TIMEOUT"))).toBe(true);
    expect(tracker.timedOutAfterLoss(new Error("other"))).toBe(false);
    expect(connectionLossTracker(undefined).lost()).toBe(false);
  });

  it("may read a record again only on a direct connection that went away", () => {
    const closed = clientError("CONNECTION_CLOSED");
    const gone = { connectionState: () => "closed" as const };
    expect(isLostRecordConnection("records_get", gone, false, closed)).toBe(true);
    // With neither a recorded loss nor a closed state, the error code alone is not enough.
    expect(isLostRecordConnection("records_get", {}, false, closed)).toBe(false);
    expect(isLostRecordConnection("records_list", gone, true, closed)).toBe(false);
    // The relay flag rules this out even though the tool, the loss and the error all fit.
    expect(isLostRecordConnection("records_get", { retryRelayInterruption: true }, true, closed)).toBe(false);
  });
});
