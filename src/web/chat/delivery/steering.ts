import type { HeldReason } from "@mivo/shared/runtime/protocol/held-send";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import type { I18n } from "../../i18n/use-i18n";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf } from "../../stores/records";
import { setDeliveryState } from "../../stores/send-queue";
import { chatCommandFailed, offlineFailure } from "./outcome";

const STEERING_REASON_KEYS = {
  waiting_for_turn_end: "chat.steering.reasonTurnEnd",
  needs_approval: "chat.steering.reasonApproval",
  waiting_for_answer: "chat.steering.reasonAnswer",
  session_stalled: "chat.steering.reasonStalled",
  waiting_for_turn_gate: "chat.steering.reasonGate",
  waiting_for_start: "chat.steering.reasonStart",
  waiting_for_send: "chat.steering.reasonStopped",
} as const satisfies Readonly<Record<HeldReason, string>>;

/** Why a message waits. */
export const heldReasonText = (reason: HeldReason | undefined, text: I18n["text"], agent: string): string =>
  reason ? text(STEERING_REASON_KEYS[reason], { agent }) : text("status.queued");

/** The coworker hears of a message before its work is done. */
export const readsWhileWorking = (status: Pick<SessionStatus, "steering">): boolean =>
  status.steering === "native" || status.steering === "interrupt_resume";

interface SteeringLabels {
  readonly sendTitle?: string;
  readonly workingHint?: string;
}

interface Reader {
  readonly name: string;
  readonly status: Pick<
    SessionStatus,
    "state" | "steering" | "pending_permission" | "pending_question"
  > | null;
}

/** What the composer says of a message that is sent now, where one of those for whom it is reads it only later. */
export function steeringLabels(text: I18n["text"], readers: readonly Reader[]): SteeringLabels {
  const [busy, ...others] = readers.filter(({ status }) => isAtWork(status?.state));
  // Nothing reaches a coworker who waits for an answer.
  if (!busy?.status || others.length > 0 || busy.status.pending_permission || busy.status.pending_question)
    return {};
  const agent = busy.name;
  // Nobody can interrupt an AI app that has fallen silent.
  const isSteered = busy.status.state === "running" && readsWhileWorking(busy.status);
  return {
    ...(isSteered && { sendTitle: text("chat.steering.send", { agent }) }),
    workingHint: text(isSteered ? "chat.steering.hint" : "chat.steering.heldHint", { agent }),
  };
}

/** Takes back a message that the Runtime still holds; false where that did not work, or came too late. */
export async function cancelQueuedSend(
  chatId: string,
  key: string,
  sessionId = activeSessionOf(chatId),
): Promise<boolean> {
  const runtime = currentRuntime();
  if (!runtime) return offlineFailure(chatId).ok;
  const args = { session_id: sessionId, key };
  const reply = await runtime.call(sessionTools.cancel_send, args);
  if (!reply.ok) return chatCommandFailed(chatId, reply.error).ok;
  setDeliveryState(chatId, key, reply.data.state);
  return reply.data.state === "cancelled";
}
