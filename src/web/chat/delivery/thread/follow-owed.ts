import { chatOfSentDraft } from "@mivo/shared/records/draft";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { currentRuntime, onRuntimeChange } from "../../../stores/current-runtime";
import { type Draft, referencesOf, uploadsOfDraft } from "../../../stores/draft";
import { appendToDraft, currentDraft, draftIds } from "../../../stores/drafts";
import { subscribeLoadedTables, tablesLoaded } from "../../../stores/loaded";
import { createMessage, findMessage, type Message } from "../../../stores/message";
import { findChat } from "../../../stores/records";
import { sendMessage } from "../send";
import { TEAM_TABLES } from "./members";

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
  // Their keys tell in which order they were written.
  for (const draftId of [...draftIds()].sort()) {
    const chatId = chatOfSentDraft(draftId);
    const draft = currentDraft(draftId);
    if (chatId === null || !findChat(chatId) || findMessage(draft.sendKey ?? "")) continue;
    const message = messageOf(draftId, draft);
    if (message) void sendMessage(chatId, message);
    else void appendToDraft(draftId, chatId);
  }
}

/** Goes on, once all is there that tells how, with what was sent before; until the returned function is called. */
export function followOwedMessages(): () => void {
  let isLeftSent = false;
  function look(): void {
    if (isLeftSent || !currentRuntime()) return;
    if (!tablesLoaded(["drafts", ...TEAM_TABLES])) return;
    isLeftSent = true;
    sendWhatIsLeft();
  }
  look();
  return joinStops([onRuntimeChange(look), subscribeLoadedTables(look)]);
}
