import { boundSession, type Message, standingDispatch } from "../../stores/message";
import { activeSessionOf } from "../../stores/records";
import { updateOutgoingMessage } from "../../stores/send-queue";
import { continuationBlocksWork } from "./continuation/rules";
import { deliverToSession } from "./deliver";
import { CANCELLED_RESULT, chatIdOf, type SendResult, stopOutcome } from "./outcome";
import { resumeWithReceipt } from "./resume";
import { sendChatMessage, trackOutgoingSend } from "./send-message";
import { messageToRepeat } from "./write-message";

/** Sends a message into a chat whose session has ended, and resumes that first. */
export async function resumeAndSend(id: string, given: Message, signal?: AbortSignal): Promise<SendResult> {
  const chatId = chatIdOf(id);
  if (boundSession(given, chatId) !== undefined) return sendChatMessage(chatId, given);
  // In its next session the chat takes messages as usual.
  if (continuationBlocksWork(chatId)) return sendChatMessage(chatId, given);
  const message = messageToRepeat(chatId, given);
  const target = activeSessionOf(chatId);

  return trackOutgoingSend(chatId, message, async (entryId) => {
    const stopped = await stopOutcome(chatId, entryId);
    if (stopped) return stopped;
    if (!standingDispatch(message, chatId)) {
      const resumed = await resumeWithReceipt(chatId, { target, id: entryId, force: true }, signal);
      if (signal?.aborted || !resumed.ok) {
        updateOutgoingMessage(chatId, entryId, null);
        return signal?.aborted ? CANCELLED_RESULT : resumed;
      }
    }
    return deliverToSession({
      chatId,
      message,
      entryId,
      pickUp: (ended) => resumeWithReceipt(chatId, { target: ended, id: entryId }, signal),
    });
  });
}
