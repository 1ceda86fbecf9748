import { ContinuationRequestIdSchema } from "@mivo/shared/runtime/protocol/continuation-start";
import type { SessionMode, SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { HistoryContent } from "@mivo/shared/runtime/protocol/history-content";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { type BrainstormKind, withBrainstormGuidance } from "@mivo/shared/runtime/protocol/message-markers";
import { sendOrSteer } from "@mivo/shared/runtime/protocol/tools/sessions";
import { z } from "zod";
import { type DeliveryTool, type Message, standingDispatch } from "../../stores/message";
import { findSession, getSessionStatus } from "../../stores/sessions";
import { chatIdOf } from "./outcome";

export const sendPayload = (
  sessionId: string,
  key: string,
  message: string,
  brainstorm: BrainstormKind | null,
  historyContent: HistoryContent,
) => ({
  session_id: sessionId,
  message: brainstorm ? withBrainstormGuidance(message, brainstorm) : message,
  history_content: historyContent,
  key,
});

/** Where the session stands, by whichever word of the Runtime is the latest. */
export const sessionState = (sessionId: string): SessionState | undefined =>
  getSessionStatus(sessionId)?.state ?? findSession(sessionId)?.state;

/** The tool that takes the message. Files never interrupt a turn; a repeated message goes the way it went before. */
export function deliveryTool(sessionId: string, message: Message): DeliveryTool {
  if (message.attachments) return "send";
  return (
    standingDispatch(message, chatIdOf(sessionId))?.tool ??
    sendOrSteer(sessionState(sessionId) ?? "done", message.steer === true)
  );
}

const ContinuationRefusalDetailsSchema = z.object({
  session_id: SessionIdSchema,
  request_id: ContinuationRequestIdSchema,
  version: z.int().positive(),
});

/** Whether a message that was refused together with a mode may go without it. */
export function resendWithoutModeAllowed(
  sessionId: string,
  mode: SessionMode,
  error: RuntimeErrorData,
): boolean {
  const continuation = ContinuationRefusalDetailsSchema.safeParse(error.details).data;
  if (error.code === "invalid_state" && continuation?.session_id === sessionId) return false;
  return findSession(sessionId)?.mode !== mode;
}
