import { sentDraftKey } from "@mivo/shared/records/draft";
import { appendSharedDocuments } from "@mivo/shared/runtime/protocol/shared-documents";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { useStableCallback } from "../../hooks/stable-callback";
import {
  type Draft,
  draftBehind,
  partsOfDraft,
  referencesOf,
  setApart,
  triedPart,
  uploadsOfDraft,
} from "../../stores/draft";
import { currentDraft, sendKeyFor, sendOff } from "../../stores/drafts";
import {
  createMessage,
  findMessage,
  keyOfNewMessage,
  type Message,
  type SendOptions,
} from "../../stores/message";
import { findChat } from "../../stores/records";
import { getSendQueue } from "../../stores/send-queue";
import { brainstormFlavour } from "../delivery/flavour";
import { isStopped, type SendResult } from "../delivery/outcome";
import { leaveOutReached, sendMessage } from "../delivery/send";
import type { OpenChat } from "../open/open-chat";
import { mentionsOf, namedIn } from "./mentions";

/**
 * The message that stands in a chat's composer, or in a part of it. One that was tried before is the same one, which
 * arrives once even if it has arrived already; any change makes it a new one.
 */
export function composerMessage(chatId: string, draftId: string, draft = currentDraft(draftId)): Message {
  const last = findMessage(draft.sendKey ?? "");
  const message = wantedMessage(chatId, draftId, draft);
  if (last && last !== message && saysAllOf(last, message)) leaveOutReached(message, last);
  return message;
}

/** The person only took files away from the earlier message. */
const saysAllOf = (earlier: Message, { text, personText = text, mentions, attachments = [] }: Message) =>
  (earlier.personText ?? earlier.text) === personText &&
  structurallyEqual(earlier.mentions, mentions) &&
  attachments.every((file) => earlier.attachments?.some((sent) => structurallyEqual(sent, file)));

function wantedMessage(chatId: string, draftId: string, draft: Draft): Message {
  const { attachments } = draft;
  const isInThread = findChat(chatId)?.value.thread_id != null;
  const personText = draft.text.trim();
  const text = appendSharedDocuments(
    personText,
    attachments.map(({ target }) => target),
  );
  const options: SendOptions = {
    steer: true,
    attachments: referencesOf(attachments),
    uploads: uploadsOfDraft(attachments),
    mentions: isInThread ? namedIn(draft) : [],
    brainstorm: brainstormFlavour(chatId),
    ...(text !== personText && { personText }),
  };
  const write = (key: string) =>
    createMessage(text, { ...options, key, draftId: isInThread ? sentDraftKey(chatId, key) : draftId });
  const newKey = keyOfNewMessage();
  const key = sendKeyFor(draftId, text, newKey);
  const earlier = findMessage(key);
  // Under the old key the Runtime has a message without its attachments.
  const isStaged = getSendQueue(chatId).failure?.code !== "attachment_staging_failed";
  if (!earlier) return write(key);
  const isSame =
    structurallyEqual(earlier.attachments ?? [], options.attachments) &&
    structurallyEqual(earlier.mentions, options.mentions);
  return isSame && isStaged ? earlier : write(newKey);
}

/**
 * What another try of a message sends that could not go out. It is back in its composer, so where the person has changed it
 * there, they want that said, and not both.
 */
export function messageToRetry(
  { chatId, draft }: Pick<OpenChat, "chatId" | "draft">,
  message: Message,
): Message {
  const written = draft.read();
  const isBack = message.draftId === draft.id && written.text.trim() !== "";
  if (!isBack || draftBehind(written, message.text, message.attachments ?? [])) return message;
  return composerMessage(chatId, draft.id);
}

/** A message comes back while the person may be about to write the next one, which is not to stick to it. */
function keepApart(
  { id, read, set }: OpenChat["draft"],
  { draftId, text, personText = text }: Message,
): void {
  const { text: written } = read();
  if (draftId === id && written.trim() === personText) set(setApart(written));
}

/** Sends a message; where that fails and may help, the person can do so once more. */
export function submitComposerMessage(
  open: Pick<OpenChat, "chatId" | "commands" | "draft">,
  message: Message,
  onResult: (result: SendResult) => unknown = () => {},
): void {
  open.commands.run(
    async (finish) => {
      const result = await sendMessage(open.chatId, message);
      // Whoever stopped it may want to change it.
      if (!result.ok && !isStopped(result.error)) keepApart(open.draft, message);
      finish(result);
      onResult(result);
    },
    () => submitComposerMessage(open, messageToRetry(open, message)),
  );
}

/** In a thread the box is free for the next message at once: another may be for somebody else. */
function sendInThread({ chatId, draft, commands, writing }: OpenChat): void {
  commands.clear();
  while (draft.compose(draft.read().text.trim()) !== "") {
    const { tried, behind } = partsOfDraft(draft.read());
    const message = composerMessage(chatId, draft.id, tried);
    writing.noteSent();
    void sendOff(draft.id, message, { ...tried, mentions: mentionsOf(tried) }, behind);
    void sendMessage(chatId, message);
  }
}

/** Sends what stands in the chat's composer, one message at a time: one that came back goes before what was written since. */
export function useComposerSend(open: OpenChat): () => void {
  return useStableCallback(() => {
    const { chatId, chat, commands, draft, writing } = open;
    if (chat?.thread_id) return sendInThread(open);
    if (commands.inFlight || getSendQueue(chatId).messages.some(({ pending }) => pending)) return;
    const submitRest = () => {
      if (draft.compose(draft.read().text.trim()) === "") return;
      writing.noteSent();
      submitComposerMessage(open, composerMessage(chatId, draft.id));
    };
    const tried = triedPart(draft.read());
    if (!tried) return submitRest();
    writing.noteSent();
    const message = composerMessage(chatId, draft.id, tried);
    submitComposerMessage(open, message, ({ ok }) => ok && submitRest());
  });
}
