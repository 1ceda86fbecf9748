/*
 * Checks the helpers that sort refusals by their code together with their details. Several cases
 * keep the details and change only the code, or the reverse, since neither is enough alone for
 * most of these answers.
 */
import { describe, expect, it } from "vitest";
import {
  isExpectedModelRefusal,
  isHarnessNotSelected,
  isOwnershipRefusal,
  type RuntimeErrorData,
  resumeRefusalReason,
  runnerFolderRefusal,
} from "./errors";

const refusal = (code: RuntimeErrorData["code"], details?: Record<string, unknown>): RuntimeErrorData => ({
  code,
  message: "No",
  ...(details && { details }),
});

describe("a refusal", () => {
  // `missing` counts only with `invalid_params`, and `not_allowed` only with `cwd_not_allowed`, so
  // both crossed pairs give null. The folder of 4097 characters is one over the limit, which makes
  // the whole evidence unreadable.
  it("names the folder that another computer refused, where code and kind agree", () => {
    const evidence = (kind: string, folder = "/a") => ({ host: "studio", cwd_refusal: { folder, kind } });
    const body = "errors.command.runner_cwd_missing.body";
    expect(runnerFolderRefusal(refusal("invalid_params", evidence("missing")))).toEqual({
      folder: "/a",
      computer: "studio",
      body,
    });
    expect(runnerFolderRefusal(refusal("invalid_params", evidence("not_allowed")))).toBeNull();
    expect(runnerFolderRefusal(refusal("cwd_not_allowed", evidence("missing")))).toBeNull();
    expect(runnerFolderRefusal(refusal("invalid_params", evidence("missing", "a".repeat(4097))))).toBeNull();
    expect(runnerFolderRefusal("No")).toBeNull();
  });

  // A reason is read only from a `forbidden` refusal; the same reason under `invalid_state` gives
  // undefined.
  it("to resume says whether it concerns the session's owner", () => {
    const scratch = resumeRefusalReason(refusal("forbidden", { reason: "scratch_workspace" }));
    expect(scratch).toBe("scratch_workspace");
    expect(isOwnershipRefusal(scratch)).toBe(false);
    expect(isOwnershipRefusal("app_account_mismatch")).toBe(true);
    expect(resumeRefusalReason(refusal("invalid_state", { reason: "scratch_workspace" }))).toBeUndefined();
  });

  const warming = refusal("invalid_state", { reason: "catalog_warming", harness: "claude" });
  const outdated = refusal("harness_not_installed", { reason: "opencode_update_required", harness: "oc" });
  // Memory pressure is checked first and ignores adapter and arguments. For a warming catalog, a
  // known adapter decides alone: `antigravity` passes with empty arguments, `claude` fails even
  // with a matching harness and session. Without an adapter, the harness must match and a session
  // id must be given. An outdated OpenCode needs the matching harness id, here `oc`, but no
  // session.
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
    expect(isExpectedModelRefusal(error, { args, harnessAdapter: adapter })).toBe(expected);
  });

  // A bare harness name counts as not selected; adding any reason to it rules that reading out.
  // With candidates, one whose reason is `not_selected` is enough.
  it("tells an AI app that was not selected from one that cannot be had", () => {
    const candidate = (reason: string) => ({ candidates: [{ id: "claude", eligible: false, reason }] });
    expect(isHarnessNotSelected({ harness: "claude" })).toBe(true);
    expect(isHarnessNotSelected({ harness: "claude", reason: "rate_limited" })).toBe(false);
    expect(isHarnessNotSelected(candidate("not_selected"))).toBe(true);
    expect(isHarnessNotSelected(candidate("rate_limited"))).toBe(false);
  });
});
