import { newUuidV7, SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import type { RuntimeContext } from "../context";

const CHAT_KEYS = "_chat_keys";

/** The id that the chat will have which begins with this key; null where it was not asked for yet. */
export const reservedChat = ({ records }: Pick<RuntimeContext, "records">, key: string): string | null =>
  SessionIdSchema.safeParse(records.get(CHAT_KEYS, key)?.value).data ?? null;

export function reserveChat(context: Pick<RuntimeContext, "records" | "now">, key: string): string {
  const known = reservedChat(context, key);
  if (known !== null) return known;
  const id = `ses_${newUuidV7(context.now())}`;
  context.records.put(CHAT_KEYS, key, id);
  return id;
}
