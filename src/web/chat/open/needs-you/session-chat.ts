import { helperRunsStore, rootChatOf } from "../../../coworkers/helper-runs";
import { chatHash } from "../../../router/hashes";
import { findChat, getChats } from "../../../stores/records";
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
