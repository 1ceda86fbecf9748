import {
  DELIVERY_UNCONFIRMED,
  type RuntimeCaller,
  type RuntimeCallFailure,
} from "@mivo/shared/runtime/calling/call";
import { NO_ANSWER } from "@mivo/shared/runtime/calling/call-failure";
import { type SessionMode, SessionStateSchema } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { contentBy } from "@mivo/shared/runtime/protocol/history-content";
import { withBrainstormGuidance } from "@mivo/shared/runtime/protocol/message-markers";
import { type SendOutcome, sendOrSteer, sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { waitUntil } from "@mivo/shared/values/wait-until";
import { sendLimitsRefusal } from "../../limits/chat-gates";
import { limitContextDelivered, untoldLimits, withLimitContext } from "../../limits/context";
import { currentRuntime } from "../../stores/current-runtime";
import { clearArrived } from "../../stores/drafts";
import {
  addDispatch,
  boundSession,
  type DeliveryTool,
  type Message,
  standingDispatch,
} from "../../stores/message";
import { activeSessionOf, findChat } from "../../stores/records";
import {
  markQueueRefused,
  markStarting,
  setSendRecovered,
  setUnconfirmedDraft,
  updateOutgoingMessage,
} from "../../stores/send-queue";
import { isEndedState } from "../../stores/session-status";
import { findSession, getSessionStatus, sessionState, subscribeSessionStatuses } from "../../stores/sessions";
import { stopSignal } from "../../stores/stops";
import { MovingSchema, recoverChatLineage } from "./continuation/lineage";
import { settleBrainstormFlavour } from "./flavour";
import { restartInProjectFolder } from "./folder-restart";
import { waitForChatMode } from "./mode/change";
import {
  chatCommandFailed,
  chatIdOf,
  deliveryConfirmed,
  isFirstDeliveryPending,
  type SendResult,
  sendSucceeded,
  stopOutcome,
  withRecoveredKept,
} from "./outcome";
import { withModeRecovery } from "./recovery";
import { resumeForMessage } from "./resume";
import { doneSessionModeDelta } from "./session-options";
import { refreshSessionStatus } from "./status-check";
import { consumeThreadContext, threadContextFor } from "./thread/context";
import { checkSessionWorkspace } from "./workspace";

const MODE_NOT_READY: RuntimeErrorData = { code: "invalid_state", message: "The chat mode is not ready" };

/** A message on its way from the chat's send queue to a session. */
export interface Delivery {
  readonly chatId: string;
  readonly message: Message;
  /** Its place in the queue. */
  readonly entryId: number;
  /** It goes to several coworkers: its draft keeps it until all have it. */
  readonly isPart: boolean;
  /** Aborts when the person stops the session that it is on its way to. */
  readonly signal: AbortSignal;
  /** The session that was resumed for it, which may not have shown yet. */
  readonly resumed?: string;
}

/** One try to bring it to one session. */
interface Attempt extends Delivery {
  readonly target: string;
  /** The session may have the message from an earlier try, so no other one can get it. */
  readonly isBound: boolean;
}

/**
 * Brings one message to the chat's session, once. What changes on the way, be it the session, its state or the
 * person's mind, is looked at again right before the message goes out; where it did change, all begins anew.
 */
export async function deliverToSession(delivery: Delivery): Promise<SendResult> {
  const { chatId, message, signal } = delivery;
  const bound = boundSession(message, chatId);
  const target = bound ?? activeSessionOf(chatId);
  const attempt: Attempt = { ...delivery, target, isBound: bound !== undefined };
  const { isBound } = attempt;

  if (isBound && deliveryConfirmed(receiptOf(attempt))) return settle(attempt);
  const stopped = await stopOutcome(chatId, signal);
  if (stopped) return stopped;
  const client = currentRuntime();
  if (!client) return isBound ? leftUncertain(attempt) : refused(delivery, NO_ANSWER);
  if (!isBound && !(await waitForChatMode(chatId))) return refused(delivery, MODE_NOT_READY);

  const tool = deliveryTool(target, message);
  const refusal =
    (await checkSessionWorkspace(target, tool !== "steer")) ?? (await sendLimitsRefusal(target));
  const stoppedMeanwhile = await stopOutcome(chatId, signal);
  if (stoppedMeanwhile) return stoppedMeanwhile;
  const change = changeOf(attempt);
  if (change === "moved")
    return deliverToSession({ ...delivery, signal: stopSignal(activeSessionOf(chatId)) });
  if (refusal) return refused(delivery, refusal);
  if (change === "ended") return deliverResumed(attempt);

  const along = goingAlong(attempt);
  const result = await dispatch(attempt, along, client, tool);
  if (!result.ok) return afterFailure(attempt, client, result);
  noteHeard(attempt, along);
  return settle(attempt, result.data);
}

async function deliverResumed(attempt: Attempt): Promise<SendResult> {
  const { chatId, entryId, target, signal } = attempt;
  markStarting(chatId, entryId);
  const result = await resumeForMessage(chatId, target, signal);
  if (!result.ok) return result;
  return withRecoveredKept(chatId, () => deliverToSession({ ...attempt, resumed: target }));
}

const refused = ({ chatId }: Delivery, error: RuntimeErrorData) => chatCommandFailed(chatId, error);

const receiptOf = ({ chatId, message, target }: Attempt) => ({
  chat_id: chatId,
  session_id: target,
  key: message.key,
});

function leftUncertain(attempt: Attempt): SendResult {
  const { chatId, message } = attempt;
  const failure = refused(attempt, { ...DELIVERY_UNCONFIRMED, details: receiptOf(attempt) });
  setUnconfirmedDraft(chatId, failure.error, message);
  return failure;
}

const isUncertain = ({ isBound }: Attempt, { error, definitiveRefusal }: RuntimeCallFailure): boolean =>
  error.code === "delivery_uncertain" || (isBound && !definitiveRefusal);

/** Sends the message, with the chat's mode where the session has another one. */
async function dispatch(attempt: Attempt, along: Along, client: RuntimeCaller, tool: DeliveryTool) {
  const { chatId, message, target, isBound, signal } = attempt;
  const payload = sendPayload(attempt, along);
  const { mode } =
    tool === "steer" ? {} : (standingDispatch(message, chatId) ?? doneSessionModeDelta(target));

  async function call(body: typeof payload & { readonly mode?: SessionMode | undefined }) {
    let note: ReturnType<typeof addDispatch> | undefined;
    const result = await client.call(sessionTools[tool], body, {
      canDispatch() {
        if (signal.aborted || changeOf(attempt)) return false;
        const outcome = isBound ? "uncertain" : "open";
        note = addDispatch(message.key, { chatId, sessionId: target, tool, mode: body.mode, outcome });
        return true;
      },
    });
    note?.(result.ok ? "arrived" : isUncertain(attempt, result) ? "uncertain" : "refused");
    return result;
  }

  setSendRecovered(chatId, null);
  const body = mode ? { ...payload, mode } : payload;
  if (isBound) return call(body);
  const result = await withModeRecovery(chatId, call, body);
  const isOnlyTheMode = !result.ok && mode !== undefined && resendWithoutModeAllowed(target, mode, result);
  return isOnlyTheMode && !signal.aborted ? call(payload) : result;
}

/** What became of a message whose call failed: it may have arrived all the same, or have to go elsewhere. */
async function afterFailure(
  attempt: Attempt,
  client: RuntimeCaller,
  failure: RuntimeCallFailure,
): Promise<SendResult> {
  const { chatId, target, isBound } = attempt;
  const { error } = failure;
  if (failure.dispatchSkipped) return deliverToSession(attempt);
  // The key is known, so the message is there; only what goes along with it has changed since.
  if (error.details?.reason === "send_key_reused") return settle(attempt);
  const mayHaveArrived = isBound || isUncertain(attempt, failure);
  if (mayHaveArrived && deliveryConfirmed(receiptOf(attempt))) return settle(attempt);
  if (isUncertain(attempt, failure)) return leftUncertain(attempt);
  if (!isBound) {
    if (await recoverChatLineage(chatId, target, client, error)) return deliverToSession(attempt);
    if (await restartInProjectFolder(chatId, target, client, error))
      return withRecoveredKept(chatId, () => deliverToSession(attempt));
  }
  // Its end has not shown here yet.
  const state = SessionStateSchema.safeParse(error.details?.state).data;
  if (error.code === "invalid_state" && state && isEndedState(state) && attempt.resumed !== target) {
    await refreshSessionStatus(chatId, target, client);
    return deliverResumed(attempt);
  }
  if (isFirstDeliveryPending(error) && (await mivoSpokeFirst(attempt, client)))
    return deliverToSession(attempt);
  if (error.code !== "session_busy") return refused(attempt, error);
  // It does not count among those that fill the queue.
  updateOutgoingMessage(chatId, attempt.entryId, null);
  if (!isFirstDeliveryPending(error)) markQueueRefused(chatId, target);
  return { ok: false, error };
}

/**
 * Waits where the session first has to hear something of Mivo itself, such as how a chat goes on that has moved; false
 * where it is a message of the person's own that goes first, of which the chat tells.
 */
async function mivoSpokeFirst({ chatId, target }: Attempt, client: RuntimeCaller): Promise<boolean> {
  const isToSpeak = () =>
    getSessionStatus(target)?.pending?.some((pending) => pending.is_instruction) ?? false;
  await refreshSessionStatus(chatId, target, client);
  if (!isToSpeak()) return false;
  return waitUntil({
    decide: () => (isToSpeak() ? undefined : true),
    sources: [subscribeSessionStatuses],
    otherwise: false,
  });
}

/** What has happened to the session, so that the message cannot simply go to it. */
function changeOf({ chatId, message, target, resumed }: Attempt): "moved" | "ended" | null {
  if (boundSession(message, chatId) !== undefined) return null;
  if (activeSessionOf(chatId) !== target) return "moved";
  const state = sessionState(target);
  return state && isEndedState(state) && resumed !== target ? "ended" : null;
}

/** The session has the message; without an outcome, its own log says so. */
function settle(attempt: Attempt, outcome?: SendOutcome): SendResult {
  const { chatId, message, entryId, isPart, target } = attempt;
  const isQueued = outcome !== undefined && "queued" in outcome;
  const state = outcome && "state" in outcome ? outcome.state : undefined;
  updateOutgoingMessage(chatId, entryId, isQueued, state, target);
  if (message.draftId !== undefined && !isPart) clearArrived(message.draftId, message.key);
  return sendSucceeded(chatId);
}

/** What the coworker hears with the message beside its text. */
interface Along {
  readonly context: ReturnType<typeof threadContextFor>;
  readonly limits: string | null;
}

function goingAlong({ chatId, message }: Attempt): Along {
  const chat = findChat(chatId)?.value;
  return { context: threadContextFor(chatId, message.text), limits: chat ? untoldLimits(chat) : null };
}

function noteHeard({ chatId, message }: Attempt, { context, limits }: Along): void {
  if (context) consumeThreadContext(chatId, context);
  if (limits !== null) limitContextDelivered(chatId, limits);
  settleBrainstormFlavour(chatId, message.brainstorm);
}

function sendPayload({ message, target }: Attempt, { context, limits }: Along) {
  const { key, text, personText = text, author, brainstorm, attachments } = message;
  const words = context?.message ?? text;
  const told = limits === null ? words : withLimitContext(limits, words);
  return {
    session_id: target,
    message: brainstorm ? withBrainstormGuidance(told, brainstorm.kind) : told,
    history_content: contentBy(author, personText),
    key,
    ...(attachments && { attachments }),
  };
}

/** The tool that takes the message. Files never interrupt a turn; a repeated message goes the way it went before. */
function deliveryTool(sessionId: string, message: Message): DeliveryTool {
  if (message.attachments) return "send";
  return (
    standingDispatch(message, chatIdOf(sessionId))?.tool ??
    sendOrSteer(sessionState(sessionId) ?? "done", message.steer === true)
  );
}

/** Whether a message that was refused together with a mode may go without it: the session takes it, but not the mode. */
function resendWithoutModeAllowed(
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
