import type { HeldReason } from "@mivo/shared/runtime/protocol/held-send";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import type { I18n } from "../../i18n/use-i18n";
import { currentRuntime } from "../../stores/current-runtime";
import { activeSessionOf } from "../../stores/records";
import { type OutgoingEntry, setDeliveryState } from "../../stores/send-queue";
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
  readonly pendingLabel?: string;
  readonly sendTitle?: string;
  readonly workingHint?: string;
}

/** What the composer says of a message that is sent now. Without a status, or with a finished turn, it says nothing. */
export function steeringLabels(
  status: Pick<SessionStatus, "state" | "steering"> | null,
  agent: string,
  text: I18n["text"],
  outgoing: readonly Pick<OutgoingEntry, "pending">[],
): SteeringLabels {
  const isPending = outgoing.some(({ pending }) => pending);
  // Nobody can interrupt an AI app that has fallen silent.
  const isSteered = status?.state === "running" && readsWhileWorking(status);
  return {
    ...(isPending && { pendingLabel: text("chat.composer.sending") }),
    ...(isAtWork(status?.state) && {
      ...(isSteered && { sendTitle: text("chat.steering.send", { agent }) }),
      workingHint: text(isSteered ? "chat.steering.hint" : "chat.steering.heldHint", { agent }),
    }),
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
