import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { appendSharedDocuments } from "@mivo/shared/runtime/protocol/shared-documents";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { useStableCallback } from "../../hooks/stable-callback";
import {
  type Draft,
  draftBehind,
  joinDrafts,
  referencesOf,
  setApart,
  triedPart,
  uploadsOfDraft,
} from "../../stores/draft";
import { currentDraft, putDraft, reserveSendKey, sendKeyFor } from "../../stores/drafts";
import { createMessage, findMessage, type Message, type SendOptions } from "../../stores/message";
import { findChat } from "../../stores/records";
import { getSendQueue } from "../../stores/send-queue";
import { brainstormFlavour } from "../delivery/flavour";
import { isStopped, refusingCoworkers, type SendResult } from "../delivery/outcome";
import { recipientsOf } from "../delivery/recipients";
import { leaveOutReached, sendMessage } from "../delivery/send";
import type { OpenChat } from "../open/open-chat";
import { namedIn } from "./mentions";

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
  const personText = draft.text.trim();
  const text = appendSharedDocuments(
    personText,
    attachments.map(({ target }) => target),
  );
  const options: SendOptions = {
    draftId,
    steer: true,
    attachments: referencesOf(attachments),
    uploads: uploadsOfDraft(attachments),
    mentions: findChat(chatId)?.value.thread_id ? namedIn(draft) : [],
    brainstorm: brainstormFlavour(chatId),
    ...(text !== personText && { personText }),
  };
  const key = sendKeyFor(draftId, text);
  const earlier = findMessage(key);
  // Under the old key the Runtime has a message without its attachments.
  const isStaged = getSendQueue(chatId).failure?.code !== "attachment_staging_failed";
  if (!earlier) return createMessage(text, { ...options, key });
  const isSame =
    structurallyEqual(earlier.attachments ?? [], options.attachments) &&
    structurallyEqual(earlier.mentions, options.mentions);
  return isSame && isStaged ? earlier : createMessage(text, options);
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

/** A message that still cannot go out keeps the next one from nobody else. That goes first, and the other stays. */
function sendPast(open: OpenChat, tried: Draft, message: Message, error: RuntimeErrorData): void {
  const { chatId, draft } = open;
  const isForAll = error.code === "runtime_unreachable" || error.code === "delivery_uncertain";
  const behind = draftBehind(draft.read(), message.text, message.attachments ?? []);
  if (isForAll || isStopped(error) || !behind) return;
  const next = composerMessage(chatId, draft.id, behind);
  const ownId = findChat(chatId)?.value.coworker_id ?? "";
  const refusing = refusingCoworkers(error) ?? [ownId];
  if (recipientsOf(ownId, next.mentions).every((id) => refusing.includes(id))) return;
  putDraft(draft.id, joinDrafts(behind, { ...tried, text: setApart(tried.text) }));
  submitComposerMessage(open, next, ({ ok }) => ok && reserveSendKey(draft.id, message.text, message.key));
}

/** Sends what stands in the chat's composer, one message at a time: one that came back goes before what was written since. */
export function useComposerSend(open: OpenChat): () => void {
  return useStableCallback(() => {
    const { chatId, commands, draft, writing } = open;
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
    submitComposerMessage(open, message, (result) =>
      result.ok ? submitRest() : sendPast(open, tried, message, result.error),
    );
  });
}
