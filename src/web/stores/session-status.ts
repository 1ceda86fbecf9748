import { isOpenSessionState, type SessionState } from "@mivo/shared/runtime/protocol/enums";
import { type RuntimeErrorCode, RuntimeErrorCodeSchema } from "@mivo/shared/runtime/protocol/error-codes";
import { type EventOf, isLater, type SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { lastMoment, type SessionStatus } from "@mivo/shared/runtime/protocol/status";
import {
  isRestartMessage,
  type SessionStatusState,
  sessionStatusState,
} from "@mivo/shared/runtime/session-work";
import type { MessageKey } from "../i18n/catalogs/en/index";
import type { EventLog } from "./event-log";

// What a session's state means to the person, worked out from its status and its events.

export interface StatusDescriptor {
  readonly key: Extract<MessageKey, `status.${string}`>;
  readonly tone: "working" | "needs" | "neutral" | "stalled" | "stopped";
  /** What the composer offers to do about it. */
  readonly resume: "stopped" | "paused" | null;
}

const describe = (
  key: StatusDescriptor["key"],
  tone: StatusDescriptor["tone"],
  resume: StatusDescriptor["resume"] = null,
): StatusDescriptor => ({ key, tone, resume });

const ARCHIVED = describe("status.archived", "neutral");
const NEEDS_YOU = describe("status.needsYou", "needs");
const WORKING = describe("status.working", "working");
const PAUSED = describe("status.paused", "neutral", "paused");
const STOPPED = describe("status.stopped", "stopped", "stopped");
const IN_CHATS: Readonly<Record<SessionStatusState, StatusDescriptor>> = {
  working: WORKING,
  needsYou: NEEDS_YOU,
  done: describe("status.done", "neutral"),
  notResponding: describe("status.notResponding", "stalled"),
  stopped: STOPPED,
  paused: PAUSED,
  cancelled: describe("status.cancelled", "neutral"),
  // The next message goes on with it.
  lostContact: PAUSED,
};

// The composer takes messages as usual.
const PAUSED_WORK = describe("status.paused", "neutral");
const STOPPED_WORK = describe("status.stopped", "stopped");

/** How chats and their lists call what a session's work came to. */
export function sessionStatusDescriptor(
  state: SessionState,
  needsPerson: boolean,
  archived: boolean,
  byRestart: boolean,
  unfinished?: SessionStatus["unfinished"],
): StatusDescriptor {
  if (archived) return ARCHIVED;
  const descriptor = IN_CHATS[sessionStatusState(state, needsPerson, byRestart, unfinished)];
  if (state !== "done") return descriptor;
  if (descriptor === PAUSED) return PAUSED_WORK;
  return descriptor === STOPPED ? STOPPED_WORK : descriptor;
}

/** The session has no running AI app behind it any more. */
export const isEndedState = (state: SessionState): boolean => !isOpenSessionState(state);

function latest<Type extends SessionEvent["type"]>(events: EventLog, type: Type): EventOf<Type> | undefined {
  return events.findLast((event) => event.type === type) as EventOf<Type> | undefined;
}

export const isRestartError = (error: EventOf<"error"> | undefined): boolean =>
  isRestartMessage(error?.payload.message);

/** The session failed only because the Runtime was restarted. */
export const stoppedByRestart = (events: EventLog): boolean => isRestartError(latest(events, "error"));

type FailureReportFields =
  { readonly session_failure_reason: "restart" | "unknown" } | { readonly runtime_code: RuntimeErrorCode };

/** Why a session failed, as a report may tell it. */
export function failureReportFields(
  status: Pick<SessionStatus, "failure"> | undefined,
  events: EventLog,
): FailureReportFields {
  const error = latest(events, "error");
  if (isRestartError(error)) return { session_failure_reason: "restart" };
  for (const code of [status?.failure?.reason, error?.payload.code]) {
    const known = RuntimeErrorCodeSchema.safeParse(code);
    if (known.success) return { runtime_code: known.data };
  }
  return { session_failure_reason: "unknown" };
}

/** Whether the log has yet to tell of the last thing that the status knows of. */
export function isAheadOf(
  status: Pick<SessionStatus, "last_event_at" | "last_place">,
  events: EventLog,
): boolean {
  const told = lastMoment(status);
  const last = events.at(-1);
  return told !== null && (last === undefined || isLater(told, last));
}

/** Names a failure whose events have not arrived yet; else "". */
export function failureNoticeKey(
  status: Pick<SessionStatus, "session_id" | "state" | "last_event_at" | "last_place">,
  events: EventLog,
): string {
  const { session_id, state, last_event_at } = status;
  return state === "failed" && isAheadOf(status, events) ? `${session_id}:${last_event_at}` : "";
}

/** The banner that stands in the composer's place. */
export function composerBlock(
  archived: boolean,
  full: boolean,
  resume: StatusDescriptor["resume"],
): "archived" | "full" | "stopped" | "none" {
  if (archived) return "archived";
  if (full) return "full";
  return resume === "stopped" ? "stopped" : "none";
}

export function composerState(
  archived: boolean,
  full: boolean,
  running: boolean,
): "hidden" | "full" | "working" | "ready" {
  if (archived) return "hidden";
  if (full) return "full";
  return running ? "working" : "ready";
}

/** Puts what the coworker does just now into words. `other` is the coworker it waits for. */
export function workingLabel(
  text: (key: MessageKey, values?: Readonly<Record<string, string>>) => string,
  agent: string,
  isAntigravityStarting: boolean,
  teamWaiting: boolean,
  other: string | null,
  streaming: boolean,
): string {
  if (isAntigravityStarting) return text("engines.antigravity.starting");
  if (teamWaiting && other !== null) return text("chat.team.waiting", { agent, other });
  return text(streaming ? "chat.typing" : "chat.working", { agent });
}

export interface BusyRetry {
  readonly reason: "busy" | "rate_limited";
  readonly attempt: number;
  readonly nextRetryAt: number | null;
  readonly provider: string | null;
}

const ENDS_RETRY: ReadonlySet<SessionEvent["type"]> = new Set([
  "retry_cleared",
  "done",
  "interrupted",
  "error",
  "rate_limited",
  "user_message",
  "text",
  "tool_call",
  "tool_result",
]);

const isBusyRetry = (event: SessionEvent) =>
  event.type === "retrying" && event.payload.reason !== "provider_capacity";

/** The retry that the AI app is waiting for because its provider is busy. */
export function latestBusyRetry(events: EventLog): BusyRetry | null {
  const last = events.findLast((event) => isBusyRetry(event) || ENDS_RETRY.has(event.type));
  if (last?.type !== "retrying" || last.payload.reason === "provider_capacity") return null;
  const { reason, attempt, next_retry_at, provider } = last.payload;
  return { reason, attempt, nextRetryAt: next_retry_at, provider };
}

export const busyRetryIfWaiting = (events: EventLog, waiting: boolean): BusyRetry | null =>
  waiting ? latestBusyRetry(events) : null;

const TELLS_TURN: ReadonlySet<SessionEvent["type"]> = new Set([
  "done",
  "error",
  "rate_limited",
  "interrupted",
  "user_message",
  "resumed_fresh",
  "retrying",
  "text",
  "tool_call",
  "tool_result",
  "tool_refused",
  "permission_request",
  "question",
]);

/** Whether the last turn is done and ended after the event `afterSeq`. */
export function turnDoneAfter(
  events: EventLog,
  status: Parameters<typeof isAheadOf>[0],
  afterSeq: number,
): boolean {
  if (isAheadOf(status, events)) return false;
  const last = events.findLast(({ type }) => TELLS_TURN.has(type));
  return last?.type === "done" && last.seq > afterSeq;
}
