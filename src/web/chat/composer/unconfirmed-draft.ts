import { useEffect, useRef } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import type { Message } from "../../stores/message";
import { getSendQueue, useSendQueue } from "../../stores/send-queue";
import { deliveryConfirmed } from "../delivery/confirm";
import { type ComposerSending, submitComposerMessage } from "./send";

/**
 * Sends a message once more of which nobody knows whether it arrived; under its old key it arrives once. This
 * happens by itself as soon as the chat's events show it, which then settles the matter. Undefined while there is
 * no such message.
 */
export function useUnconfirmedDraftRetry(
  sending: ComposerSending,
  historyReady: boolean,
  /** Another value whenever the chat's sessions have something new. */
  events: unknown,
): (() => void) | undefined {
  const { chatId } = sending;
  const { unconfirmedDraft, failure } = useSendQueue(chatId);
  const retried = useRef<Message | null>(null);
  const retry = useStableCallback(() => {
    if (!unconfirmedDraft || retried.current === unconfirmedDraft) return;
    if (getSendQueue(chatId).unconfirmedDraft !== unconfirmedDraft) return;
    retried.current = unconfirmedDraft;
    submitComposerMessage(sending, unconfirmedDraft);
  });
  const isOpen = historyReady && unconfirmedDraft !== undefined && failure !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: new events may show the message.
  useEffect(() => {
    if (isOpen && deliveryConfirmed(failure.details)) retry();
  }, [isOpen, failure, events, retry]);
  return isOpen ? retry : undefined;
}
