import { compileHelperChats, helperRunsStore, rootChatOf } from "../../../coworkers/helper-runs";
import { chatHash } from "../../../router/hashes";
import { findChat, getChats, getHardLimits } from "../../../stores/records";
import { parentOfSession } from "../../../stores/session-parents";

/** Where the person sees what a session does: in its chat, or on a screen of its own for a helper. */
export function sessionChatHash(sessionId: string): string {
  const chat = findChat(sessionId);
  if (chat) return chatHash(chat.id);
  if (parentOfSession(sessionId) !== null) return chatHash(sessionId);
  const chatIds = new Set(getChats().map(({ id }) => id));
  const runs = helperRunsStore.getSnapshot();
  return chatHash(rootChatOf(sessionId, { chatIds, runs, parentOf: parentOfSession }) ?? sessionId);
}

/** The session works beside the chats: it learns from one, prepares a limit, or another session started it. */
export const isHelperSession = (sessionId: string): boolean =>
  findChat(sessionId) === undefined &&
  (helperRunsStore.getSnapshot().helpers.has(sessionId) ||
    compileHelperChats(getHardLimits()).has(sessionId) ||
    parentOfSession(sessionId) !== null);
