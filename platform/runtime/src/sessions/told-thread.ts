import { wordsOf } from "@mivo/shared/runtime/protocol/message-words";
import type { RuntimeContext } from "../context";
import type { SessionStore } from "./store";

/**
 * What the person has written to the others of a thread since its lead last heard from them or from Mivo. Whoever else
 * takes part is told nothing. `key`: the message with which the lead hears it.
 */
export function untoldOfThread(
  { records }: Pick<RuntimeContext, "records">,
  store: SessionStore,
  id: string,
  key: string,
): readonly string[] {
  const own = records.read("chats", store.chatOf(id)?.id ?? "")?.value;
  const thread = own?.thread_id ? records.read("threads", own.thread_id)?.value : null;
  if (!own || thread?.lead_coworker_id !== own.coworker_id) return [];
  const { thread_id, coworker_id, session_ids } = own;
  const others = records
    .known("chats", { thread_id })
    .filter(({ value }) => value.coworker_id !== coworker_id);
  return store
    .writtenToOthers({ id, key, own: session_ids, others: others.flatMap(({ value }) => value.session_ids) })
    .flatMap(({ payload }) => (payload.author === "person" ? wordsOf(payload) : []));
}
