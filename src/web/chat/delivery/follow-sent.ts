import { chatDraftKey, sentDraftOf } from "@mivo/shared/records/draft";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { currentRuntime, onRuntimeChange } from "../../stores/current-runtime";
import { EMPTY_DRAFT, isEmptyDraft, textBehind } from "../../stores/draft";
import { currentDraft, draftIds, draftsLoaded, editDraft } from "../../stores/drafts";
import { subscribeLoadedTables, tablesLoaded } from "../../stores/loaded";
import { findMessage } from "../../stores/message";
import { findChat, getChats } from "../../stores/records";
import { getSendQueue } from "../../stores/send-queue";
import { bringBack, messageOf } from "../../stores/sent-drafts";
import { sendMessage } from "./send";
import { TEAM_TABLES } from "./thread/members";

/** The chat that a message was written in, or that it began; null where there is none, undefined where nobody can tell yet. */
async function chatOf(client: RuntimeCaller, place: string, key: string): Promise<string | null | undefined> {
  // The key of its first message is a thread's id.
  const known = findChat(place) ?? getChats().find(({ value }) => value.thread_id === key);
  if (known) return known.id;
  const prepared = await client.call(folderTools.prepare_chat, { key });
  if (!prepared.ok) return prepared.error.code === "runtime_unreachable" ? undefined : null;
  return findChat(prepared.data.chat_id)?.id ?? null;
}

/** Whether this page sees to the message; one that may not have arrived waits for the next Runtime. */
const isSeenTo = (place: string, key: string): boolean =>
  findMessage(key) !== undefined &&
  !getSendQueue(place).messages.some(
    ({ message, deliveryState }) => message.key === key && deliveryState === "uncertain",
  );

/**
 * Goes on with what was sent, and perhaps not to everybody. What begins a chat its own page sees to: only what is `left` of a
 * page that is gone comes back to the person.
 */
async function sendWhatIsLeft(client: RuntimeCaller, left: ReadonlySet<string>): Promise<void> {
  // The screen on which a chat begins goes on with it by itself.
  await draftsLoaded();
  /** By chat. */
  const sending = new Map<string, Promise<unknown>>();
  // Their keys tell in which order they were written.
  for (const draftId of [...draftIds()].sort()) {
    const { place, key } = sentDraftOf(draftId) ?? {};
    const draft = currentDraft(draftId);
    if (place === undefined || key === undefined || isEmptyDraft(draft) || draft.arrived) continue;
    if (isSeenTo(place, key)) continue;
    const chatId = await chatOf(client, place, key);
    if (chatId === undefined || (chatId === null && !left.has(draftId))) continue;
    // From here on this page sees to it.
    const message = messageOf(draftId, draft);
    if (chatId === null) void bringBack(message, place, false);
    else
      sending.set(
        chatId,
        Promise.resolve(sending.get(chatId)).then(() => sendMessage(chatId, message)),
      );
  }
}

/** Earlier versions kept a message in its composer until it had arrived, in front of what was written since. */
async function clearArrived(client: RuntimeCaller): Promise<void> {
  for (const { id: chatId, value } of getChats()) {
    const draftId = chatDraftKey(chatId);
    const { text, sendKey, sendText } = currentDraft(draftId);
    const behind = sendText && textBehind(text, sendText);
    if (sendKey === null || typeof behind !== "string") continue;
    const latest = { session_id: value.active_session_id, before_seq: Number.MAX_SAFE_INTEGER };
    const log = await client.call(sessionTools.events, latest);
    const news = log.ok
      ? log.data.events.findLast(
          ({ type, payload }) =>
            (type === "user_message" || type === "message_delivery") && payload.key === sendKey,
        )
      : undefined;
    const isBack = news?.type === "message_delivery" && news.payload.state === "cancelled";
    if (news && !isBack && currentDraft(draftId).text === text)
      editDraft(draftId, { ...EMPTY_DRAFT, text: behind });
  }
}

/** Goes on, whenever there is a Runtime and all that tells how, with what was sent before; until the returned function is called. */
export function followSentMessages(): () => void {
  let latest: RuntimeCaller | null = null;
  /** The drafts that earlier pages had stored. */
  let left: ReadonlySet<string> | null = null;
  function look(): void {
    const client = currentRuntime();
    if (client === latest || !tablesLoaded(["drafts", ...TEAM_TABLES])) return;
    left ??= new Set(draftIds());
    if (client) void sendWhatIsLeft(client, left);
    if (client && !latest) void clearArrived(client);
    latest = client;
  }
  look();
  return joinStops([onRuntimeChange(look), subscribeLoadedTables(look)]);
}
