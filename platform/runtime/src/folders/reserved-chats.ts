import { newUuidV7, SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";
import { chatFolder, isFolder, makeChatFolder } from "./own-folders";

const CHAT_KEYS = "_chat_keys";

/** The id that the chat will have which begins with this key; null where it was not asked for yet. */
export const reservedChat = ({ records }: Pick<RuntimeContext, "records">, key: string): string | null =>
  records.own(CHAT_KEYS, key, SessionIdSchema)?.value ?? null;

export function reserveChat(context: Pick<RuntimeContext, "records" | "now">, key: string): string {
  const known = reservedChat(context, key);
  if (known !== null) return known;
  const id = `ses_${newUuidV7(context.now())}`;
  context.records.put(CHAT_KEYS, key, id);
  return id;
}

/** The chats that somebody is about to begin, who counts on their folders. */
const prepared = new Set<string>();
export const isPrepared = (chat_id: string): boolean => prepared.has(chat_id);

/** Makes the folder of a chat that is about to begin: it stays, however long the start takes. */
export function prepareChat(context: Pick<RuntimeContext, "records" | "now" | "directory">, key: string) {
  const chat_id = reserveChat(context, key);
  prepared.add(chat_id);
  return { chat_id, folder: makeChatFolder(context.directory, chat_id) };
}

/** Refuses where the folder is gone that somebody counts on: the person says whether the chat is to begin in a new one. */
export function requirePrepared(
  context: Pick<RuntimeContext, "records" | "directory" | "sessions">,
  key: string,
): void {
  const id = reservedChat(context, key);
  if (id === null || !isPrepared(id) || isFolder(chatFolder(context.directory, id))) return;
  if (!context.sessions.status(id))
    refuse("path_not_found", "The folder does not exist", { reason: "launch_cwd" });
}
