import type { RuntimeCallFailure } from "@mivo/shared/runtime/calling/call";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import { contentBy } from "@mivo/shared/runtime/protocol/history-content";
import { withBrainstormGuidance } from "@mivo/shared/runtime/protocol/message-markers";
import { sendOrSteer } from "@mivo/shared/runtime/protocol/tools/sessions";
import { withLimitContext } from "../../limits/context";
import { type DeliveryTool, type Message, standingDispatch } from "../../stores/message";
import { findChat } from "../../stores/records";
import { findSession, sessionState } from "../../stores/sessions";
import { MovingSchema } from "./continuation/lineage";
import type { Delivery } from "./deliver";
import { chatIdOf } from "./outcome";
import { leadsThread } from "./thread/context";

/** Only the lead of a thread is told what was said to the others. */
export const contextOf = ({ chatId, message }: Delivery) =>
  leadsThread(chatId) ? message.threadContext : null;

/** What the coworker has to know of its limits. */
export function limitsFor({ chatId, message, part }: Delivery): string | null {
  if (part) return part.limits;
  const limits = message.limitChange?.signature;
  return limits !== undefined && findChat(chatId)?.value.limit_context?.current === limits ? limits : null;
}

/** The message as the session gets it, with all that goes along. */
export function sendPayload(delivery: Delivery, sessionId: string) {
  const { key, text, personText = text, author, brainstorm, attachments } = delivery.message;
  const limits = limitsFor(delivery);
  const words = contextOf(delivery)?.message ?? text;
  const message = limits === null ? words : withLimitContext(limits, words);
  return {
    session_id: sessionId,
    message: brainstorm ? withBrainstormGuidance(message, brainstorm.kind) : message,
    history_content: contentBy(author, personText),
    key,
    ...(attachments && { attachments }),
  };
}

/** The tool that takes the message. Files never interrupt a turn; a repeated message goes the way it went before. */
export function deliveryTool(sessionId: string, message: Message): DeliveryTool {
  if (message.attachments) return "send";
  return (
    standingDispatch(message, chatIdOf(sessionId))?.tool ??
    sendOrSteer(sessionState(sessionId) ?? "done", message.steer === true)
  );
}

/** Whether a message that was refused together with a mode may go without it: the session takes it, but not the mode. */
export function resendWithoutModeAllowed(
  sessionId: string,
  mode: SessionMode,
  { error, dispatchSkipped }: RuntimeCallFailure,
): boolean {
  const { code, details } = error;
  if (dispatchSkipped || code !== "invalid_state" || details?.state === "uncertain") return false;
  return (
    MovingSchema.safeParse(details).data?.session_id !== sessionId && findSession(sessionId)?.mode !== mode
  );
}
