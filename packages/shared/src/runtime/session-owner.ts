/** What a session itself says of whom it works for, in its status and in lists. */
interface OwnedSession {
  readonly parent_session_id: string | null;
  readonly learns_from?: string | null | undefined;
}

/** Whose a session is. */
export type SessionOwner<Chat> =
  /** It carries the chat, or has done so before. In a thread each member has a chat of their own. */
  | { readonly kind: "chat"; readonly chat: Chat }
  /** Another session started it, and waits for what comes of it. */
  | { readonly kind: "helper"; readonly parentId: string }
  /** The coworker learns here from a chat, in which nothing goes on for it. */
  | { readonly kind: "review"; readonly chatId: string }
  /** Mivo needs it for itself, such as for turning a limit into patterns. */
  | { readonly kind: "aside" };

/** `chat`: the one whose record lists the session, if any does. */
export function sessionOwner<Chat>(
  session: OwnedSession | null | undefined,
  chat: Chat | null | undefined,
): SessionOwner<Chat> {
  if (chat) return { kind: "chat", chat };
  if (session?.learns_from) return { kind: "review", chatId: session.learns_from };
  const parentId = session?.parent_session_id ?? null;
  return parentId === null ? { kind: "aside" } : { kind: "helper", parentId };
}
