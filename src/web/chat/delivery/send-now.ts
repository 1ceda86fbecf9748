import type { HeldReason } from "@mivo/shared/runtime/held-send";
import type { I18n } from "../../i18n/use-i18n";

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
