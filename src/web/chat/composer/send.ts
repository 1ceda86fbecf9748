import { sentDraftKey } from "@mivo/shared/records/draft";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { useStableCallback } from "../../hooks/stable-callback";
import { isFilled } from "../../stores/draft";
import { currentDraft } from "../../stores/drafts";
import { findMessage, keyOfNewMessage, type Message } from "../../stores/message";
import { getSendQueue } from "../../stores/send-queue";
import { messageOf, sendOff } from "../../stores/sent-drafts";
import { brainstormFlavour } from "../delivery/flavour";
import type { SendResult } from "../delivery/outcome";
import { leaveOutReached, sendMessage } from "../delivery/send";
import type { OpenChat } from "../open/open-chat";
import { mentionsOf } from "./mentions";

/** The message box of a chat, or of a new one. */
interface MessageBox {
  readonly draftId: string;
  /** The chat, or the same draft where there is none yet. */
  readonly place: string;
  /** In a thread the person can name others. */
  readonly isInThread: boolean;
}

/** Has what stands in a message box leave it as a message; null where nothing does. */
export function takeMessage({ draftId, place, isInThread }: MessageBox, newKey?: string): Message | null {
  const draft = currentDraft(draftId);
  if (!isFilled(draft)) return null;
  const written = { ...draft, mentions: isInThread ? mentionsOf(draft) : [] };
  const options = { brainstorm: brainstormFlavour(place) };
  const write = (key: string) => messageOf(sentDraftKey(place, key), written, options);
  const next = write(newKey ?? keyOfNewMessage());
  const { sendKey, sendText } = draft;
  const isAgain = sendKey !== null && sendText === next.text;
  const last = findMessage(sendKey ?? "") ?? (isAgain ? write(sendKey) : undefined);
  const message = last ? sameOrNext(last, next, place) : next;
  void sendOff(draftId, message, written);
  return message;
}

/** A message that came back is the same one, which arrives once even if it has arrived already. Any change makes it a new one. */
function sameOrNext(last: Message, next: Message, place: string): Message {
  const { text, personText = text, mentions, attachments = [] } = next;
  const { text: lastText, personText: lastWords = lastText, attachments: lastFiles = [] } = last;
  const isForSame = lastWords === personText && structurallyEqual(last.mentions, mentions);
  // Under the old key the Runtime has a message without its attachments.
  const isStaged = getSendQueue(place).failure?.code !== "attachment_staging_failed";
  if (isForSame && isStaged && lastText === text && structurallyEqual(lastFiles, attachments)) return last;
  // The person only took files away: whoever has the earlier one needs no other.
  if (isForSame && attachments.every((file) => lastFiles.some((sent) => structurallyEqual(sent, file))))
    leaveOutReached(next, last);
  return next;
}

type SendingChat = Pick<OpenChat, "chatId" | "chat" | "commands" | "draft">;

/** Sends a message; where that fails and may help, the person can do so once more, with what they make of it meanwhile. */
export function submitMessage(
  open: SendingChat,
  message: Message,
  onResult: (result: SendResult) => unknown = () => {},
): void {
  open.commands.run(
    async (finish) => {
      const result = await sendMessage(open.chatId, message);
      finish(result);
      onResult(result);
    },
    () => submitMessage(open, takeFromChat(open) ?? message),
  );
}

const takeFromChat = ({ chatId, chat, draft }: SendingChat): Message | null =>
  takeMessage({ draftId: draft.id, place: chatId, isInThread: chat?.thread_id != null });

/** Sends what stands in the chat's message box. In a thread that is free for the next message at once: another may be for somebody else. */
export function useComposerSend(open: OpenChat): () => void {
  return useStableCallback(() => {
    const { chatId, chat, commands, writing } = open;
    const isInThread = chat?.thread_id != null;
    const isBusy = commands.inFlight || getSendQueue(chatId).messages.some(({ pending }) => pending);
    const message = isBusy && !isInThread ? null : takeFromChat(open);
    if (!message) return;
    writing.noteSent();
    if (!isInThread) return submitMessage(open, message);
    commands.clear();
    void sendMessage(chatId, message);
  });
}
