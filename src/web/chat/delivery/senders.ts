import type { Chat } from "@mivo/shared/records/chat";
import { reportHandledError } from "@mivo/shared/report/handled";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { Message, SendOptions } from "../../stores/message";
import { saveRecord } from "../../stores/record-write";
import { activeSessionOf } from "../../stores/records";
import { getSessionEvents } from "../../stores/session-events";
import { chatCommandFailed, chatIdOf, type SendResult } from "./outcome";
import { resendOptions } from "./resend-options";
import { type SendHooks, sendChatMessage } from "./send-message";
import { writeMessage } from "./write-message";

// The ways in which screens send a message, each a short form of `sendChatMessage`.

/** Runs a trained task in the chat, with a message that the application wrote. */
export const sendAppOwned = (
  id: string,
  chat: Chat,
  taskId: string,
  message: Message,
  dones: number,
  onPickup?: SendHooks["onPickup"],
): Promise<SendResult> =>
  sendChatMessage(id, message, dones, {
    async prepare() {
      const value = { ...chat, trained_task_id: taskId, result_seen: false };
      await saveRecord("chats", chatIdOf(id), value, chat);
    },
    ...(onPickup && { onPickup }),
  });

const resends = new WeakMap<SessionEvent, Promise<SendResult>>();

/** One try for each error of the chat's session, however often it is asked for; another once that failed. */
function onceForLastError(chatId: string, run: () => Promise<SendResult>): Promise<SendResult> {
  const failure = getSessionEvents(activeSessionOf(chatId)).findLast(
    ({ type }) => type === "error" || type === "rate_limited",
  );
  if (!failure) return run();
  const known = resends.get(failure);
  if (known) return known;
  const result = run().then((outcome) => {
    if (!outcome.ok) resends.delete(failure);
    return outcome;
  });
  resends.set(failure, result);
  return result;
}

/** Gives the coworker the chat's last message again, as a new one, after the turn it began has failed. */
export function resendLastMessage(
  id: string,
  text: string,
  dones: number,
  options?: SendOptions,
): Promise<SendResult> {
  const chatId = chatIdOf(id);
  return onceForLastError(chatId, async () => {
    try {
      const message = writeMessage(chatId, text, options ?? resendOptions(chatId));
      // What the turn failed of may have ended the session, too.
      return await sendChatMessage(chatId, message, dones, {});
    } catch (error) {
      reportHandledError(error, { site: "chat.outgoing", sessionId: chatId });
      return chatCommandFailed(chatId, toRuntimeError(error));
    }
  });
}
