import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { isLater } from "@mivo/shared/runtime/protocol/events";
import { lastMoment, type SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { applySessionStatus, findSession, getSessionStatus } from "../../stores/sessions";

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
    const current = getSessionStatus(sessionId);
    const [told, latest] = [lastMoment(status), current ? lastMoment(current) : null];
    if (told && latest && isLater(latest, told)) return false;
    const hasChanged = findSession(sessionId) !== listed || current !== known;
    if (hasChanged && (!told || (latest && !isLater(told, latest)))) return false;
    applySessionStatus(status);
    return true;
  };
}
