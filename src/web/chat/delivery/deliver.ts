import { callRuntimeTool, type RuntimeCallFailure } from "@mivo/shared/runtime/calling/call";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import type { SessionMode, SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { currentRuntime } from "../../stores/current-runtime";
import { launchAccepted, launchStopped } from "../../stores/launches";
import { activeSessionOf, findChat } from "../../stores/records";
import type { KeyedSendOptions, SendOptions } from "../../stores/send-options";
import {
  markQueueRefused,
  setMessageOptions,
  setSendRecovered,
  updateOutgoingMessage,
} from "../../stores/send-queue";
import { isEndedState } from "../../stores/session-status";
import { childStop, linkChildStop } from "../../stores/stops";
import { deliveryConfirmed, uncertainDelivery } from "./confirm";
import { settleBrainstormFlavour } from "./flavour";
import { pendingLimitChange } from "./limits";
import {
  chatCommandFailed,
  isFirstDeliveryPending,
  type SendResult,
  sendSucceeded,
  stopOutcome,
  withRecoveredKept,
} from "./outcome";
import {
  deliveryTool,
  resendWithoutModeAllowed,
  type SendOutcome,
  SendOutcomeSchema,
  sendPayload,
  sessionState,
} from "./payload";
import { withModeRecovery } from "./recovery";
import { doneSessionModeDelta } from "./session-options";
import { refreshSessionStatus } from "./status-check";
import { consumeThreadContext } from "./thread/context";
import { checkSessionWorkspace } from "./workspace";

/** A message on its way from the chat's send queue to a session. */
export interface Delivery {
  readonly chatId: string;
  readonly text: string;
  /** How many turns had ended when it set out. */
  readonly dones: number;
  readonly options: KeyedSendOptions;
  /** Its place in the queue. */
  readonly entryId: number;
  /** Resumes a session that turns out to have ended. */
  readonly pickUp?: ((sessionId: string, state: SessionState) => Promise<SendResult>) | undefined;
}

/**
 * Brings one message to the chat's session, once. What changes on the way, be it the session, its state or the
 * person's mind, is looked at again right before the message goes out; where it did change, all begins anew.
 */
export async function deliverToSession(delivery: Delivery): Promise<SendResult> {
  const { chatId, dones, options, entryId, pickUp } = delivery;
  const isPinned = options.deliveryTarget !== undefined;
  const target = options.deliveryTarget ?? activeSessionOf(chatId);
  const receipt = { chat_id: chatId, session_id: target, key: options.key };
  const chat = findChat(chatId)?.value;
  const limitChange = options.limitChange ?? (chat ? pendingLimitChange(chat) : null);

  const again = () => deliverToSession(delivery);
  const leaveQueue = () => {
    // What was refused may go another way next time; only its key stays.
    const { delivery: _delivery, deliveryTool: _tool, ...retry } = options;
    setMessageOptions(chatId, entryId, { ...retry, limitChange });
    updateOutgoingMessage(chatId, entryId, null, undefined, { discardRetry: isPinned });
  };
  const refused = (error: RuntimeErrorData) => {
    leaveQueue();
    return chatCommandFailed(chatId, error);
  };
  const unconfirmed = (sent: SendOptions) =>
    chatCommandFailed(chatId, uncertainDelivery(receipt, entryId, sent));

  linkChildStop(target, entryId);
  if (isPinned && deliveryConfirmed(receipt)) return settle(delivery, target);
  const stopped = await stopOutcome(chatId, entryId);
  if (stopped) return stopped;
  const client = currentRuntime();
  if (!client) return isPinned ? unconfirmed(options) : refused(NO_ANSWER);

  const tool = deliveryTool(target, options);
  const refusal = await checkSessionWorkspace(target, tool !== "steer");
  const stoppedMeanwhile = await stopOutcome(chatId, entryId);
  if (stoppedMeanwhile) return stoppedMeanwhile;
  const change = changeOf(delivery, target);
  if (change === "moved") return again();
  if (refusal) return refused(refusal);
  if (change === "launch-stopped") {
    const status = await refreshSessionStatus(chatId, target, client);
    return status.ok ? again() : refused(status.error);
  }
  if (change && pickUp) {
    const resumed = await pickUp(target, change);
    if (resumed.ok) return withRecoveredKept(chatId, again);
    leaveQueue();
    return resumed;
  }

  const message = messageOf(delivery, target);
  const { mode } = tool === "steer" ? {} : modeOf(options, target);
  let sent: SendOptions = options;
  const call = (body: typeof message & { readonly mode?: SessionMode | undefined }) =>
    callRuntimeTool(
      client,
      tool,
      body,
      SendOutcomeSchema,
      {},
      {
        keyedMessage: true,
        canDispatch() {
          if (childStop(entryId) || changeOf(delivery, target)) return false;
          sent = {
            ...options,
            limitChange,
            deliveryTool: tool,
            delivery: body.mode ? { mode: body.mode } : {},
          };
          setMessageOptions(chatId, entryId, sent);
          return true;
        },
      },
    );

  setSendRecovered(chatId, null);
  const body = mode ? { ...message, mode } : message;
  let result = await (isPinned ? call(body) : withModeRecovery(chatId, call, body));
  if (!result.ok && !isPinned && mode && isAboutMode(result, target, mode) && !childStop(entryId))
    result = await call(message);

  if (result.ok) return settle(delivery, target, result.data);
  if (result.dispatchSkipped) return again();
  const { error } = result;
  const isUncertain = error.code === "delivery_uncertain" || (isPinned && !result.definitiveRefusal);
  if ((isPinned || isUncertain) && deliveryConfirmed(receipt)) return settle(delivery, target);
  if (isUncertain) return unconfirmed(sent);
  if (error.code !== "session_busy") return refused(error);
  leaveQueue();
  if (!isFirstDeliveryPending(error)) markQueueRefused(chatId, dones, target);
  return { ok: false, error };
}

/** What has happened to the session, so that the message cannot simply go to it; an ended state means itself. */
function changeOf(
  { chatId, options, pickUp }: Delivery,
  target: string,
): "moved" | "launch-stopped" | SessionState | null {
  if (!pickUp || options.deliveryTarget !== undefined) return null;
  if (activeSessionOf(chatId) !== target) return "moved";
  if (launchStopped(target)) return "launch-stopped";
  const state = sessionState(target);
  return state && isEndedState(state) && !launchAccepted(target) ? state : null;
}

function messageOf({ chatId, text, options }: Delivery, target: string) {
  const { attachments, draftSubmission, context } = options;
  return {
    ...sendPayload(
      target,
      options.key,
      options.threadContext?.message ?? text,
      options.brainstorm?.kind ?? null,
      options.appOwned ? { origin: "app" } : { origin: "person", text: options.personText ?? text },
    ),
    ...(context && { context }),
    ...(draftSubmission
      ? { draft_submission: { ...draftSubmission, chat_id: chatId } }
      : attachments && { attachments }),
  };
}

function modeOf(options: SendOptions, target: string): { readonly mode?: SessionMode } {
  return options.delivery ?? (options.keepMode ? {} : doneSessionModeDelta(target));
}

/** The session takes the message, but not the mode that came with it. */
const isAboutMode = (
  { error, dispatchSkipped }: RuntimeCallFailure,
  target: string,
  mode: SessionMode,
): boolean =>
  !dispatchSkipped &&
  error.code === "invalid_state" &&
  error.details?.state !== "uncertain" &&
  resendWithoutModeAllowed(target, mode, error);

/** The session has the message; without an outcome, its own log says so. */
function settle({ chatId, options, entryId }: Delivery, target: string, outcome?: SendOutcome): SendResult {
  const isQueued = outcome !== undefined && "queued" in outcome;
  const state = outcome && "state" in outcome ? outcome.state : undefined;
  updateOutgoingMessage(chatId, entryId, isQueued, state, { queueTarget: target });
  consumeThreadContext(chatId, options.threadContext);
  settleBrainstormFlavour(chatId, options.brainstorm);
  return sendSucceeded(chatId);
}
