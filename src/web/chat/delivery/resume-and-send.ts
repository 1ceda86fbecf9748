import { activeSessionOf } from "../../stores/records";
import type { SendOptions } from "../../stores/send-options";
import { updateOutgoingMessage } from "../../stores/send-queue";
import { deliverToSession } from "./deliver";
import { refreshSendOptionsForLimits } from "./limits";
import { CANCELLED_RESULT, chatIdOf, type SendResult, stopOutcome } from "./outcome";
import { resumeWithReceipt } from "./resume";
import { sendChatMessage, trackOutgoingSend } from "./send-message";
import { prepareSendOptions } from "./session-options";

/** Sends a message into a chat whose session has ended, and resumes that first. */
export async function resumeAndSend(
  id: string,
  text: string,
  dones: number,
  options: SendOptions = {},
  signal?: AbortSignal,
): Promise<SendResult> {
  if (options.deliveryTarget !== undefined) return sendChatMessage(id, text, dones, options);
  const chatId = chatIdOf(id);
  const prepared = prepareSendOptions(chatId, text, refreshSendOptionsForLimits(chatId, options));
  const target = activeSessionOf(chatId);

  return trackOutgoingSend(chatId, text, dones, prepared, async (entryId) => {
    const stopped = await stopOutcome(chatId, entryId);
    if (stopped) return stopped;
    if (!prepared.delivery) {
      const resumed = await resumeWithReceipt(chatId, { target, id: entryId, force: true }, signal);
      if (signal?.aborted || !resumed.ok) {
        updateOutgoingMessage(chatId, entryId, null);
        return signal?.aborted ? CANCELLED_RESULT : resumed;
      }
    }
    return deliverToSession({
      chatId,
      text,
      dones,
      options: prepared,
      entryId,
      pickUp: (ended) => resumeWithReceipt(chatId, { target: ended, id: entryId }, signal),
    });
  });
}
