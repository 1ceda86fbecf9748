import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { applySessionStatus, findSession, getSessionStatus } from "../../stores/sessions";

const lastEventAt = (sessionId: string): number | null => getSessionStatus(sessionId)?.last_event_at ?? null;

export const readSessionStatus = (
  client: RuntimeCaller,
  sessionId: string,
): Promise<RuntimeCallResult<SessionStatus>> => client.call(sessionTools.status, { session_id: sessionId });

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
