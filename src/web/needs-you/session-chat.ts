import { chatHash } from "../router/hashes";
import { ownerOfSession } from "../stores/session-parents";

/** Where the person sees what a session does: in its chat, or on a screen of its own for a helper. */
export function sessionChatHash(sessionId: string): string {
  const owner = ownerOfSession(sessionId);
  if (owner.kind === "chat") return chatHash(owner.chat.id);
  return chatHash(owner.kind === "review" ? owner.chatId : sessionId);
}
