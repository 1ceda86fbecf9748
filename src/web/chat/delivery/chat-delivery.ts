import type { Chat } from "@mivo/shared/records/chat";
import { firstMessageFate } from "@mivo/shared/records/first-message";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { CLAUDE_DISCOVERY_FAILED } from "../../engines/apps/claude-discovery";
import type { EventLog } from "../../stores/event-log";
import type { SendQueue } from "../../stores/send-queue";
import {
  composerBlock,
  isEndedState,
  type StartCue,
  sessionStatusDescriptor,
  stoppedByRestart,
  workingStatusOverride,
} from "../../stores/session-status";
import { type SendController, useSendController } from "./controller";
import { EXPLICIT_STOP_ERROR } from "./outcome";
import { firstDeliveryFailure } from "./thread/first-delivery";

interface DeliveryChat {
  readonly chatId: string;
  readonly activeId: string;
  readonly chat: Chat | null;
  readonly queue: Pick<SendQueue, "failure">;
}

/** "interrupted": the Runtime was restarted while the coworker worked. */
export type ChatBlock = ReturnType<typeof composerBlock> | "interrupted";

export interface ChatDelivery {
  readonly resumer: SendController;
  readonly failure: RuntimeErrorData | null;
  /** Sends the first message again, where that failed. */
  readonly retryFirstMessage: (() => void) | null;
  /** The coworker is about to work, though its session may not say so yet. */
  readonly starting: boolean;
  readonly startCue: StartCue;
  readonly firstDeliveryPending: boolean;
  /** What there is to say of the session's state. */
  readonly banner: ChatBlock;
}

/** Whether the chat's first message is on its way, or held for another AI app. */
export function firstMessageState(
  chat: Pick<Chat, "pending_first_message" | "first_delivery_state"> | null,
  state: SessionState | null,
  reason: NonNullable<SessionStatus["details"]>["reason"] | undefined,
  archived: boolean,
): { readonly starting: boolean; readonly reserved: boolean } {
  const isPending = Boolean(chat?.pending_first_message);
  const reserved = isPending && reason === "continuation_reserved";
  const mayStart = !reserved && !archived && chat?.first_delivery_state !== "quota";
  return { reserved, starting: isPending && mayStart && (state === null || !isEndedState(state)) };
}

/** The session tells of the message a little earlier than the chat's record does. */
function hasFirstMessage(events: EventLog, chat: Chat | null): boolean {
  const key = chat?.pending_first_message_key;
  if (key === undefined) return false;
  return events.findLast(({ type, payload }) => type === "user_message" && payload.key === key) !== undefined;
}

/** A refusal that says no more than what the chat shows already. */
const isShownOtherwise = ({ code, message }: RuntimeErrorData, hasEnded: boolean): boolean =>
  message === EXPLICIT_STOP_ERROR.message ||
  message === CLAUDE_DISCOVERY_FAILED.message ||
  (code === "session_busy" && hasEnded);

/** What the chat's screen knows of its active session. */
interface DeliverySource {
  readonly status: SessionStatus | null;
  readonly archived: boolean;
  readonly full: boolean;
  readonly events: EventLog;
  readonly harness: string;
}

/** How messages reach the chat's coworker, and what its screen says about that. */
export function useChatDelivery(
  { status, archived, full, events, harness }: DeliverySource,
  { chatId, activeId, chat, queue }: DeliveryChat,
  waitsForPerson: boolean,
  commands: { readonly failure: RuntimeErrorData | null },
): ChatDelivery {
  const state = status?.state ?? null;
  const resumer = useSendController({ chatId, activeId, state, events, failure: queue.failure });
  const { resuming } = resumer;

  const refusal = queue.failure ?? commands.failure;
  const isHidden = refusal !== null && isShownOtherwise(refusal, state !== null && isEndedState(state));
  const firstFailure =
    resuming || archived || !chat ? null : firstDeliveryFailure({ id: chatId, value: chat });
  const retryFirst = firstFailure?.retry;

  const first = firstMessageState(
    hasFirstMessage(events, chat) ? null : chat,
    state,
    status?.details?.reason,
    archived,
  );
  const starting = resuming || (first.starting && !firstFailure);
  const firstDeliveryPending =
    starting && !resuming && chat !== null && firstMessageFate(chat) === "starting";
  const isAntigravity = starting && harness === "antigravity" && !first.reserved;
  const byRestart = state === "failed" && stoppedByRestart(events);
  const descriptor = workingStatusOverride(
    sessionStatusDescriptor(state ?? "done", waitsForPerson, archived, byRestart),
    starting,
  );
  const block = composerBlock(archived, full, descriptor.resume);
  return {
    resumer,
    failure: firstFailure?.error ?? (isHidden ? null : refusal),
    retryFirstMessage: retryFirst ? () => void retryFirst() : null,
    starting,
    // Once its session tells of the message, the coworker is at work; where Mivo wrote it, the person sent nothing.
    startCue: isAntigravity
      ? "antigravity"
      : firstDeliveryPending && events.length === 0 && !chat?.first_message_app_owned
        ? "first_delivery"
        : null,
    firstDeliveryPending,
    banner: block === "none" && byRestart && !starting ? "interrupted" : block,
  };
}
