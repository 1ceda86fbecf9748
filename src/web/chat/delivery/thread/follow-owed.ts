import { chatOfSentDraft } from "@mivo/shared/records/draft";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { currentRuntime, onRuntimeChange } from "../../../stores/current-runtime";
import { type Draft, referencesOf, uploadsOfDraft } from "../../../stores/draft";
import { appendToDraft, currentDraft, draftIds } from "../../../stores/drafts";
import { findHarness, subscribeHarnesses } from "../../../stores/harnesses";
import { subscribeLoadedTables, tablesLoaded } from "../../../stores/loaded";
import { createMessage, findMessage, type Message } from "../../../stores/message";
import { findChat, findCoworker, subscribeChats } from "../../../stores/records";
import { getSessionStatus, subscribeSessionStatuses } from "../../../stores/sessions";
import type { OwedMessage } from "../../transcript/model/timeline";
import { chatInThread } from "../recipients";
import { sendMessage } from "../send";
import { owedMessages } from "./owed";

/** The message that an earlier page had sent; null where that was lost before it was stored whole. */
function messageOf(draftId: string, draft: Draft): Message | null {
  const { text, attachments, mentions, sendKey, sendText } = draft;
  if (sendKey === null || sendText === null) return null;
  const personText = text.trim();
  return createMessage(sendText, {
    key: sendKey,
    draftId,
    steer: true,
    attachments: referencesOf(attachments),
    uploads: uploadsOfDraft(attachments),
    mentions: [...new Set(mentions.map(({ id }) => id))],
    ...(sendText !== personText && { personText }),
  });
}

/** Goes on with what the page before this one had sent, and perhaps not to everybody. */
function sendWhatIsLeft(): void {
  for (const draftId of draftIds()) {
    const chatId = chatOfSentDraft(draftId);
    const draft = currentDraft(draftId);
    if (chatId === null || !findChat(chatId) || findMessage(draft.sendKey ?? "")) continue;
    const message = messageOf(draftId, draft);
    if (message) void sendMessage(chatId, message);
    else void appendToDraft(draftId, chatId);
  }
}

/** All that can keep somebody from taking a message; another text once that has changed. */
const situationOf = (chatId: string, { to }: OwedMessage): string =>
  to
    .map(({ coworkerId }) => {
      const chat = chatInThread(findChat(chatId)?.value.thread_id ?? "", coworkerId)?.value;
      const status = getSessionStatus(chat?.active_session_id ?? "");
      const app = findHarness(status?.harness ?? findCoworker(coworkerId)?.value.engine);
      return [app?.routing_reason, status?.state, status?.pending?.length].join();
    })
    .join("; ");

/** Sends what is owed as soon as they can take it who lack it, until the returned function is called. */
export function followOwedMessages(): () => void {
  const situations = new WeakMap<OwedMessage, string>();
  let isLeftSent = false;

  function sendWherePossible(chatId: string, owed: OwedMessage): void {
    const now = situationOf(chatId, owed);
    const before = situations.get(owed) ?? now;
    situations.set(owed, now);
    const message = findMessage(owed.message.key);
    if (owed.refusal && before !== now && message) void sendMessage(chatId, message);
  }
  function look(): void {
    if (!currentRuntime() || !tablesLoaded(["drafts", "chats", "threads", "projects", "coworkers"])) return;
    if (!isLeftSent) sendWhatIsLeft();
    isLeftSent = true;
    for (const [chatId, owed] of owedMessages.getSnapshot())
      for (const one of owed) sendWherePossible(chatId, one);
  }
  look();
  return joinStops([
    owedMessages.subscribe(look),
    onRuntimeChange(look),
    subscribeHarnesses(look),
    subscribeChats(look),
    subscribeSessionStatuses(look),
    subscribeLoadedTables(look),
  ]);
}
