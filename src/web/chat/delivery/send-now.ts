import { sentDraftKey } from "@mivo/shared/records/draft";
import { sentWords } from "@mivo/shared/runtime/protocol/message-words";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { currentRuntime } from "../../stores/current-runtime";
import { EMPTY_DRAFT } from "../../stores/draft";
import { createMessage, findMessage, keyOfNewMessage, optionsForNewMessage } from "../../stores/message";
import { activeSessionOf } from "../../stores/records";
import { setDeliveryState, setSendFailure } from "../../stores/send-queue";
import { bringBack, forgetSent, sendOff } from "../../stores/sent-drafts";
import { showErrorToast } from "../../ui/toasts";
import type { MessageDelivery, QueuedMessage } from "../transcript/model/model";
import { sendToChat } from "./attempt";
import { readsWhileWorking } from "./steering";

// A message that waits for the coworker's work to end can go out at once, which interrupts that work.

export interface SendNowRequest {
  readonly text: string;
  readonly delivery: MessageDelivery;
}

/** The chat's composer, where a text is put that could neither go out nor wait again. */
interface ComposerBox {
  readonly draftId: string;
  readonly empty: () => boolean;
  readonly focus: () => void;
}

/** "settled": there is nothing left to do, be it that the coworker has the message or that the person has it back. */
type SendNowOutcome = "sent" | "settled" | "failed";

export interface SteeringAction {
  readonly canInterrupt: boolean;
  readonly afterClose: () => void;
  readonly run: (request: SendNowRequest) => Promise<SendNowOutcome>;
}

/** What the chat's screen can do about messages that wait. */
export const steeringAction = (
  chatId: string,
  status: Pick<SessionStatus, "state" | "steering"> | null,
  composer: ComposerBox,
): SteeringAction => ({
  canInterrupt: status?.state === "running" && readsWhileWorking(status),
  afterClose: composer.focus,
  run: (request) => sendHeldMessageNow(chatId, request, composer),
});

/** The one message that may go out at once: the first that waits, where its text is all of it. */
export function heldSendNowKey(queued: readonly QueuedMessage[], canInterrupt: boolean): string | null {
  const first = queued.find(({ delivery }) => delivery !== undefined);
  if (!canInterrupt || !first?.delivery) return null;
  const { text, personText, delivery, attachments = [] } = first;
  const hasDocuments = sentWords({ text, person_text: personText }).targets.length > 0;
  const waitsForTurn = delivery.state === "held" && delivery.reason === "waiting_for_turn_end";
  return waitsForTurn && text !== "" && attachments.length === 0 && !hasDocuments ? delivery.key : null;
}

/** Takes the message back from the Runtime and sends it in the middle of the work. Its text is never lost. */
export async function sendHeldMessageNow(
  chatId: string,
  { text, delivery }: SendNowRequest,
  composer: ComposerBox,
): Promise<SendNowOutcome> {
  const runtime = currentRuntime();
  // The text may have to go back there.
  if (!runtime || !composer.empty()) return failed("chat.steering.sendNowFailed");
  const sessionId = delivery.sessionId ?? activeSessionOf(chatId);
  const args = { session_id: sessionId, key: delivery.key };
  const reply = await runtime.call(sessionTools.cancel_send, args);
  if (!reply.ok)
    return reply.error.code === "invalid_state" ? "settled" : failed("chat.steering.sendNowFailed");
  setDeliveryState(chatId, delivery.key, reply.data.state);
  if (reply.data.state !== "cancelled") return "settled";

  const earlier = findMessage(delivery.key);
  const key = keyOfNewMessage();
  const draftId = sentDraftKey(chatId, key);
  const message = createMessage(text, { ...(earlier && optionsForNewMessage(earlier)), key, draftId });
  void sendOff(composer.draftId, message, { ...EMPTY_DRAFT, text });
  const send = async (steer: false | "first") => {
    const result = await sendToChat(chatId, { ...message, steer });
    if (result.ok) forgetSent(message);
    return result;
  };
  const steered = await send("first");
  if (steered.ok) return "sent";
  if (steered.error.code === "delivery_uncertain") return "settled";
  const waiting = await send(false);
  if (waiting.ok) return failed("chat.steering.sendNowFailed");
  if (waiting.error.code === "delivery_uncertain") return "settled";
  setSendFailure(chatId, null);
  void bringBack(message, composer.draftId, true);
  return failed("chat.steering.sendNowRestored");
}

function failed(key: "chat.steering.sendNowFailed" | "chat.steering.sendNowRestored"): "failed" {
  showErrorToast({ key });
  return "failed";
}
