import { type SessionOwner, sessionOwner } from "@mivo/shared/runtime/session-owner";
import { onAppDataReset } from "./lifecycle";
import { findChat, type RecordRow } from "./records";
import { findSession, getSessionStatus, getSessionStatuses, subscribeSessionStatuses } from "./sessions";

export type ParentOf = (sessionId: string) => string | null;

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

/** Whose the session is, as the stores have it now. */
export const ownerOfSession = (id: string): SessionOwner<RecordRow<"chats">> =>
  sessionOwner(getSessionStatus(id) ?? findSession(id), findChat(id));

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

/** The chat that a session carries, or for which it works through others. */
export function chatAround(sessionId: string): ReturnType<typeof findChat> {
  let chat: ReturnType<typeof findChat>;
  anyAncestor(
    sessionId,
    (id) => {
      chat = findChat(id);
      return chat !== undefined;
    },
    parentOfSession,
  );
  return chat;
}

/** The sessions, and all that work for them. */
export function withHelpers(ids: readonly string[]): readonly string[] {
  const own = new Set(ids);
  const known = new Set([...own, ...getSessionStatuses().keys()]);
  return [...known].filter((session) => anyAncestor(session, (each) => own.has(each), parentOfSession));
}
