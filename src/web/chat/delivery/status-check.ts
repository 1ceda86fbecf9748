import { appScopeOf } from "@mivo/shared/records/owner-scope";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { accountStore } from "../../stores/account";
import { hasCurrentAppApi } from "../../stores/connection";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf } from "../../stores/records";
import { applySessionStatus, findSession, getSessionStatus } from "../../stores/sessions";

export const lastEventAt = (sessionId: string): number | null =>
  getSessionStatus(sessionId)?.last_event_at ?? null;

/** Names the signed-in account to the Runtime. */
function accountScope(): string | null {
  const { account } = accountStore.getSnapshot();
  return account && appScopeOf(account);
}

export function readSessionStatus(
  client: RuntimeCaller,
  sessionId: string,
  scope: string | null = accountScope(),
): Promise<RuntimeCallResult<SessionStatus>> {
  const membership =
    scope !== null && hasCurrentAppApi() && ({ app_scope: scope, app_membership: true } as const);
  return client.call(sessionTools.status, { session_id: sessionId, ...membership });
}

/** For a status that is about to be read: takes it over, unless the page has come to know better meanwhile. */
export function statusFreshnessCheck(sessionId: string): (status: SessionStatus) => boolean {
  const listed = findSession(sessionId);
  const known = getSessionStatus(sessionId);
  return (status) => {
    if (status.session_id !== sessionId) return false;
    const latest = lastEventAt(sessionId);
    const { last_event_at: at } = status;
    if (at !== null && latest !== null && at < latest) return false;
    const hasChanged = findSession(sessionId) !== listed || getSessionStatus(sessionId) !== known;
    if (hasChanged && (at === null || at === latest)) return false;
    applySessionStatus(status);
    return true;
  };
}

/** Asks where the chat's session stands now. An answer for what is no longer so counts as none. */
export async function refreshSessionStatus(
  chatId: string,
  sessionId: string,
  client: RuntimeCaller,
): Promise<RuntimeCallResult<SessionStatus>> {
  const scope = accountScope();
  const takeOver = statusFreshnessCheck(sessionId);
  const result = await readSessionStatus(client, sessionId, scope);
  if (!result.ok) return result;
  const isCurrent =
    currentRuntime() === client && accountScope() === scope && activeSessionOf(chatId) === sessionId;
  return isCurrent && takeOver(result.data) ? result : { ok: false, error: NO_ANSWER };
}

/** Shows where the session stands now, if that can be told. */
export async function showStatus(client: RuntimeCaller, sessionId: string): Promise<void> {
  const takeOver = statusFreshnessCheck(sessionId);
  const result = await readSessionStatus(client, sessionId);
  if (result.ok && currentRuntime() === client) takeOver(result.data);
}
