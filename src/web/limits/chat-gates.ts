import type { Chat } from "@mivo/shared/records/chat";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { LIMITS_NOT_COMPILED } from "@mivo/shared/runtime/protocol/tools/limits";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { useCallback } from "react";
import {
  CLAUDE_DISCOVERY_FAILED,
  claudeDiscoveryFailed,
  isClaudeDiscovered,
  waitForClaudeDiscovery,
} from "../engines/apps/claude-discovery";
import {
  claudeTooOldForLimits,
  FOLDER_LIMITS_NEED_UPDATE,
  folderLimitsApply,
} from "../engines/apps/folder-limits";
import { useStoreSelector } from "../hooks/use-store";
import { currentRuntime } from "../stores/current-runtime";
import { findChat, hardLimitsStore } from "../stores/records";
import { findSession } from "../stores/sessions";
import { limitAdapter } from "./adapters";
import { requireSessionStatus } from "./apply-policy";
import {
  compileLimit,
  type LimitCompileState,
  type LimitRecord,
  limitCompileState,
  limitsLoaded,
  refreshHardLimitRecord,
  uncompiledLimits,
} from "./compile";
import type { LimitScope } from "./links";
import { scopeOf } from "./verify";

// No chat takes up work before the limits that bind it are known and worked out.

/** Answers work whose limits are not ready. */
const LIMITS_NOT_READY: RuntimeErrorData = {
  code: "harness_feature_unavailable",
  message: LIMITS_NOT_COMPILED,
  details: { reason: "limits_not_compiled" },
};

/** Waits until all limits of the place are worked out, which is tried once more where it had failed; null then. */
async function limitsRefusal(scope: LimitScope, signal?: AbortSignal): Promise<RuntimeErrorData | null> {
  if (!(await limitsLoaded(signal))) return currentRuntime() ? LIMITS_NOT_READY : NO_ANSWER;
  const compiled = uncompiledLimits(scope).map((limit) => compileLimit(limit, scope.coworkerId));
  await untilAborted(Promise.all(compiled), signal);
  return uncompiledLimits(scope).length > 0 ? LIMITS_NOT_READY : null;
}

export function useLimitCompileState(coworkerId: string | null, projectId: string | null): LimitCompileState {
  const select = useCallback(
    (limits: readonly LimitRecord[]) =>
      coworkerId === null ? null : limitCompileState({ coworkerId, projectId }, limits),
    [coworkerId, projectId],
  );
  return useStoreSelector(hardLimitsStore, select);
}

/** Has those worked out once more that failed. */
export async function retryLimitCompile(scope: LimitScope): Promise<void> {
  await Promise.all(uncompiledLimits(scope).map((limit) => refreshHardLimitRecord(limit)));
}

/** The wait for Claude's version, which decides how limits on folders are written; null where there is none. */
const pendingClaudeDiscovery = (sessionId: string, harness: string): Promise<boolean> | null =>
  harness === "claude" && folderLimitsApply() && !isClaudeDiscovered()
    ? waitForClaudeDiscovery(sessionId)
    : null;

/** Why the session of a chat cannot work within its limits; null where it can. */
async function restorePolicy(
  sessionId: string,
  harness: string,
  chat: Chat,
  signal?: AbortSignal,
): Promise<RuntimeErrorData | null> {
  if ((await pendingClaudeDiscovery(sessionId, harness)) === false)
    return claudeDiscoveryFailed(sessionId) ? CLAUDE_DISCOVERY_FAILED : NO_ANSWER;
  const refusal = await limitsRefusal(scopeOf(chat), signal);
  if (refusal) return refusal;
  const needsVersion = limitAdapter(harness) === "claude" && folderLimitsApply();
  return needsVersion && (!isClaudeDiscovered() || claudeTooOldForLimits())
    ? FOLDER_LIMITS_NEED_UPDATE
    : null;
}

async function harnessOf(sessionId: string): Promise<string | null> {
  const listed = findSession(sessionId);
  if (listed) return listed.harness;
  const client = currentRuntime();
  return client && (await requireSessionStatus(client, sessionId)).harness;
}

const chatOfSession = (sessionId: string): Chat | undefined => {
  const chat = findChat(sessionId)?.value;
  return chat?.active_session_id === sessionId ? chat : undefined;
};

/** Why a message cannot go to a session. Only limits on folders are written before the AI app starts to work. */
export async function sendLimitsRefusal(sessionId: string): Promise<RuntimeErrorData | null> {
  const chat = folderLimitsApply() ? chatOfSession(sessionId) : undefined;
  if (!chat || (await harnessOf(sessionId)) !== "claude") return null;
  return restorePolicy(sessionId, "claude", chat);
}
