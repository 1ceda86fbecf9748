import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/tools";
import { onAppDataReset } from "./lifecycle";
import { findChat, getChats } from "./records";
import { findSession, getSessionStatus, subscribeSessionStatuses } from "./sessions";

export type ParentOf = (sessionId: string) => string | null;

/** Which session each session works for. What tells it more surely comes later. */
export function sessionParentMap(
  sessions: readonly SessionListEntry[],
  statuses: ReadonlyMap<string, SessionStatus>,
): ReadonlyMap<string, string | null> {
  const parents = new Map<string, string | null>();
  for (const { session_id, parent_session_id } of sessions) parents.set(session_id, parent_session_id);
  for (const [id, { parent_session_id }] of statuses) parents.set(id, parent_session_id);
  for (const { id, value } of getChats())
    for (const later of value.session_ids.slice(1)) parents.set(later, id);
  for (const [id, { continuation }] of statuses)
    if (continuation?.compact_session_id) parents.set(continuation.compact_session_id, id);
  return parents;
}

export function sessionParentLookup(
  sessions: readonly SessionListEntry[],
  statuses: ReadonlyMap<string, SessionStatus>,
): ParentOf {
  const parents = sessionParentMap(sessions, statuses);
  return (id) => parents.get(id) ?? null;
}

/** The sessions that sum up another one for its next AI app, with that one. */
const summedUp = new Map<string, string>();
onAppDataReset(() => summedUp.clear());
subscribeSessionStatuses((ids) => {
  for (const id of ids) {
    const summary = getSessionStatus(id)?.continuation?.compact_session_id;
    if (summary) summedUp.set(summary, id);
  }
});

/** Whether the session only sums up another one for its next AI app. */
export const isSummarySession = (id: string): boolean => summedUp.has(id);

/** The session that this one works for, as the stores have it now. */
export function parentOfSession(id: string): string | null {
  const chat = findChat(id);
  const known = summedUp.get(id) ?? (chat && chat.id !== id ? chat.id : undefined);
  if (known !== undefined) return known;
  const told = getSessionStatus(id) ?? findSession(id);
  return told?.parent_session_id ?? null;
}

/** Whether the test holds for the session or for any that it works for. */
export function anyAncestor(start: string, test: (id: string) => boolean, parentOf: ParentOf): boolean {
  const seen = new Set<string>();
  for (let id: string | null = start; id !== null && !seen.has(id); id = parentOf(id)) {
    if (test(id)) return true;
    seen.add(id);
  }
  return false;
}
