import { wordsOf } from "@mivo/shared/runtime/protocol/message-words";
import type { RuntimeContext } from "../context";
import type { SessionStore } from "./store";

/** After long silence the lead is told only the latest. */
const TOLD_MESSAGES = 50;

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
  const others = records
    .known("chats", { thread_id: own.thread_id })
    .flatMap(({ value }) => (value.coworker_id === own.coworker_id ? [] : value.session_ids));
  const heard = own.session_ids.map((session) => placeHeard(store, session));
  const news = others.flatMap((session) => messagesSince(store, session, Math.max(...heard)));
  const isNews = (one: string) => one !== key && store.acceptedBefore(id, { key: one, text: "" }) === null;
  const words = news
    .sort((a, b) => a.place - b.place)
    .flatMap(({ message }) =>
      message.author === "person" && message.key !== undefined && isNews(message.key)
        ? [[message.key, wordsOf(message)] as const]
        : [],
    );
  // What went to several stands there once.
  return [...new Map(words).values()].slice(-TOLD_MESSAGES);
}

/** Where the last message to a session stands that no coworker wrote. */
function placeHeard(store: SessionStore, session: string): number {
  for (const { place, message } of store.latestMessages(session))
    if (message.author !== "coworker") return place;
  return 0;
}

function messagesSince(store: SessionStore, session: string, since: number) {
  const messages = [];
  for (const one of store.latestMessages(session)) {
    if (one.place <= since || messages.length === TOLD_MESSAGES) break;
    messages.push(one);
  }
  return messages;
}
