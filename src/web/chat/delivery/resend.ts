import { reportHandledError } from "@mivo/shared/report/handled";
import { toRuntimeError } from "@mivo/shared/runtime/calling/call-failure";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { unbegunMessage } from "@mivo/shared/runtime/unbegun-message";
import type { EventLog } from "../../stores/event-log";
import { findMessage, optionsForNewMessage, type SendOptions } from "../../stores/message";
import { activeSessionOf } from "../../stores/records";
import { getSessionEvents } from "../../stores/session-events";
import { chatCommandFailed, chatIdOf, type SendResult } from "./outcome";
import type { RunCommand } from "./permission-reply";
import { resumeChat, resumeStart } from "./resume";
import { sendChatMessage, untilSettled } from "./send-message";
import { threadContextFromText } from "./thread/context";
import { writeMessage } from "./write-message";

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

/** The options for a new message that says what the chat's last one did. */
export function resendOptions(chatId: string): SendOptions {
  const last = getSessionEvents(activeSessionOf(chatId)).findLast(
    ({ type, payload }) =>
      type === "user_message" && !payload.in_turn && payload.sender_session_id === undefined,
  );
  const message = last?.type === "user_message" ? last.payload : undefined;
  const attachments = message?.attachments?.map(({ kind, attachment_id }) => ({ kind, attachment_id }));
  const known = findMessage(message?.key ?? "");
  const threadContext = threadContextFromText(message?.text ?? "");
  return {
    // After a reload only the session's own log knows.
    ...(known
      ? optionsForNewMessage(known)
      : {
          ...(threadContext && { threadContext }),
          ...(message && { author: authorOf(message), personText: message.person_text }),
          ...(message?.attachments && { uploads: message.attachments }),
        }),
    draftId: undefined,
    ...(attachments && { attachments }),
  };
}

/** Whether nothing came of the session's last message: it can be carried out where it stands. */
export const hasOnlyFailed = (events: EventLog): boolean => unbegunMessage(events) !== null;

/** Carries out a message that came to nothing, where it stands; with a chat that moves, it goes along. */
async function carryOut(chatId: string): Promise<SendResult> {
  const session = activeSessionOf(chatId);
  const refusal = await untilSettled(chatId);
  if (refusal) return refusal;
  return activeSessionOf(chatId) === session ? resumeStart(chatId) : { ok: true };
}

/**
 * Gives the coworker the chat's last message again after the turn it began has failed: where it stands, or as a
 * new one if its answer had begun. Null where there are no words to send again.
 */
export function resendLastMessage(id: string, text: string | null): Promise<SendResult> {
  const chatId = chatIdOf(id);
  return onceForLastError(chatId, async () => {
    try {
      if (hasOnlyFailed(getSessionEvents(activeSessionOf(chatId)))) return await carryOut(chatId);
      if (text === null) return await resumeChat(chatId);
      const message = writeMessage(chatId, text, resendOptions(chatId));
      // What the turn failed of may have ended the session, too.
      return await sendChatMessage(chatId, message, {});
    } catch (error) {
      reportHandledError(error, { site: "chat.outgoing", sessionId: chatId });
      return chatCommandFailed(chatId, toRuntimeError(error));
    }
  });
}

/** The same as a command of the chat's screen, whose notice offers another try where it fails. */
export function resendAsCommand(
  run: RunCommand,
  chatId: string,
  text: string | null,
  onResult: (result: SendResult) => void,
): void {
  run(
    async (finish) => {
      const result = await resendLastMessage(chatId, text);
      finish(result);
      onResult(result);
    },
    () => resendAsCommand(run, chatId, text, onResult),
  );
}
