import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { useEffect, useRef } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { getSendQueue, useSendQueue } from "../../stores/send-queue";
import { deliveryConfirmed } from "../delivery/outcome";
import type { OpenChat } from "../open/open-chat";
import { submitMessage } from "./send";

/**
 * Sends a message once more of which nobody knows whether it arrived; under its old key it arrives once. This
 * happens by itself as soon as the chat's events show it, which then settles the matter. Undefined while there is
 * no such message.
 */
export function useUnconfirmedDraftRetry(open: OpenChat): (() => void) | undefined {
  const { chatId, history, source } = open;
  const { unconfirmedDraft, failure } = useSendQueue(chatId);
  /** Each failure is a new one, the message stays the same. */
  const retried = useRef<RuntimeErrorData | null>(null);
  const retry = useStableCallback(() => {
    if (!unconfirmedDraft || retried.current === failure) return;
    if (getSendQueue(chatId).unconfirmedDraft !== unconfirmedDraft) return;
    retried.current = failure;
    submitMessage(open, unconfirmedDraft);
  });
  const isOpen = history.ready && unconfirmedDraft !== undefined && failure !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: new events may show the message.
  useEffect(() => {
    if (isOpen && deliveryConfirmed(failure.details)) retry();
  }, [isOpen, failure, source.events, retry]);
  return isOpen ? retry : undefined;
}
