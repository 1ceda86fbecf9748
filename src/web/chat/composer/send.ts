import type { UploadedReference } from "@mivo/shared/records/attachment";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { useStableCallback } from "../../hooks/stable-callback";
import { referencesOf } from "../../stores/draft";
import { completeSendOptions, type KeyedSendOptions, type SendOptions } from "../../stores/send-options";
import { getSendQueue, queuedMessageOptions, setUnconfirmedDraft } from "../../stores/send-queue";
import { brainstormFlavour, settleBrainstormFlavour } from "../delivery/flavour";
import type { SendResult } from "../delivery/outcome";
import type { CommandRetry } from "../open/command-retry";
import type { DraftActions } from "../open/draft-actions";
import type { OpenChat } from "../open/open-chat";
import { retryOptions } from "./retry-options";

/** Takes messages to the chat's coworker. */
export interface MessageCarrier {
  readonly deliver: (
    message: string,
    dones: number,
    onAccepted: () => void,
    onResult: (result: SendResult) => void,
    options: SendOptions,
  ) => void;
}

/** What a chat's screen sends with. */
export interface ComposerSending {
  readonly chatId: string;
  readonly flight: CommandRetry;
  readonly carrier: MessageCarrier;
  readonly draft: Pick<DraftActions, "clearSent">;
  /** How many turns have ended. */
  readonly dones: number;
}

/**
 * A message that may have arrived already, or left the queue unsent, goes out again as it was, with the same key.
 * Any change to it makes it a new message.
 */
export function composerSendOptions(
  chatId: string,
  message: string,
  mentions: readonly string[] = [],
  attachments: readonly UploadedReference[] = [],
): KeyedSendOptions {
  const { unconfirmedDraft, failure } = getSendQueue(chatId);
  const earlier =
    unconfirmedDraft?.message === message
      ? unconfirmedDraft.options
      : queuedMessageOptions(chatId, message, undefined, true);
  const isSame =
    structurallyEqual(earlier?.attachments ?? [], attachments) &&
    structurallyEqual(earlier?.mentions ?? [], mentions);
  const base: SendOptions = (isSame && earlier) || {};
  return completeSendOptions({
    ...base,
    // Under the old key the Runtime has a message without its attachments.
    ...(failure?.code === "attachment_staging_failed" && { key: crypto.randomUUID() }),
    mentions: base.mentions ?? mentions,
    steer: true,
    attachments,
  });
}

/** Sends a message and keeps what is needed to do so once more. */
export function submitComposerMessage(
  sending: ComposerSending,
  message: string,
  given: KeyedSendOptions,
): void {
  const { chatId, flight, carrier, draft, dones } = sending;
  const brainstorm = given.brainstorm ?? brainstormFlavour(chatId);
  const options = brainstorm ? { ...given, brainstorm } : given;
  flight.run(
    (finish) =>
      carrier.deliver(
        message,
        dones,
        () => draft.clearSent(message, options.attachments ?? []),
        (result) => {
          if (result.ok) settleBrainstormFlavour(chatId, options.brainstorm);
          else if (result.error.code === "delivery_uncertain")
            setUnconfirmedDraft(chatId, result.error, message, retryOptions(chatId, message, options));
          finish(result);
        },
        options,
      ),
    () => submitComposerMessage(sending, message, retryOptions(chatId, message, options)),
  );
}

interface ComposerSendInput extends ComposerSending {
  readonly draft: DraftActions;
  readonly beforeSend: () => void;
}

/** What the open chat's screen sends with. */
export const composerSending = (open: OpenChat): ComposerSending & Pick<OpenChat, "draft"> => ({
  chatId: open.chatId,
  flight: open.commands,
  carrier: open.delivery.resumer,
  draft: open.draft,
  dones: open.dones,
});

/** Sends what stands in the chat's composer, one message at a time. */
export function useComposerSend({ beforeSend, ...sending }: ComposerSendInput): () => void {
  return useStableCallback(() => {
    const { chatId, flight, draft } = sending;
    if (flight.inFlight || getSendQueue(chatId).messages.some(({ pending }) => pending)) return;
    const personText = draft.read().text.trim();
    const message = draft.compose(personText);
    if (message === "") return;
    beforeSend();
    const { mentions, attachments } = draft.read();
    const options = composerSendOptions(
      chatId,
      message,
      mentions.map(({ id }) => id),
      referencesOf(attachments),
    );
    submitComposerMessage(sending, message, message === personText ? options : { ...options, personText });
  });
}
