import { reportHandledError } from "@mivo/shared/report/handled";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { startReplyTrace } from "../../report/reply-traces";
import { activeSessionOf } from "../../stores/records";
import type { SendOptions } from "../../stores/send-options";
import { queueOutgoingMessage, updateOutgoingMessage } from "../../stores/send-queue";
import { linkChildStop } from "../../stores/stops";
import { deliverToSession } from "./deliver";
import { chatCommandFailed, chatIdOf, type SendResult } from "./outcome";
import { resumeWithReceipt } from "./resume";
import { prepareSendOptions } from "./session-options";

export interface SendHooks {
  /** Comes before all else, while the message already shows in the chat. */
  readonly prepare?: () => Promise<void>;
  /** The session has ended and is being resumed, until the answered signal aborts. */
  readonly onPickup?: (sessionId: string, state: SessionState) => AbortSignal | undefined;
}

/**
 * Sends a message into a chat. `dones` is how many turns had ended when it was written. Only with hooks is a session
 * that has ended resumed for it.
 */
export function sendChatMessage(
  id: string,
  text: string,
  dones: number,
  options: SendOptions = {},
  hooks?: SendHooks,
): Promise<SendResult> {
  const chatId = chatIdOf(id);
  const prepared = prepareSendOptions(chatId, text, options);
  return trackOutgoingSend(chatId, text, dones, prepared, async (entryId) => {
    await hooks?.prepare?.();
    const pickUp =
      hooks &&
      ((target: string, state: SessionState) =>
        resumeWithReceipt(chatId, { target, id: entryId }, hooks.onPickup?.(target, state)));
    return deliverToSession({ chatId, text, dones, options: prepared, entryId, pickUp });
  });
}

/** Puts the message into the chat's send queue, and knows from then on of stops of its session. */
function queueSend(chatId: string, text: string, dones: number, options: SendOptions): number {
  const entryId = queueOutgoingMessage(chatId, text, true, dones, options, true);
  linkChildStop(options.deliveryTarget ?? activeSessionOf(chatId), entryId);
  return entryId;
}

/** Shows the message in the chat while `run` delivers it. */
export async function trackOutgoingSend(
  chatId: string,
  text: string,
  dones: number,
  options: SendOptions,
  run: (entryId: number) => Promise<SendResult>,
): Promise<SendResult> {
  const entryId = queueSend(chatId, text, dones, options);
  const endTrace = startReplyTrace(options.deliveryTarget ?? activeSessionOf(chatId), options.key);
  try {
    const result = await run(entryId);
    if (!result.ok) endTrace("error");
    return result;
  } catch (error) {
    endTrace("error");
    reportHandledError(error, { site: "chat.outgoing", sessionId: chatId });
    updateOutgoingMessage(chatId, entryId, null);
    return chatCommandFailed(chatId, toRuntimeError(error));
  }
}
