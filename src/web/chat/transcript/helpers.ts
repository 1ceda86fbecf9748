import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { messageBody } from "@mivo/shared/runtime/protocol/message-markers";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import { type EventLog, logReducer } from "../../stores/event-log";
import { stoppedByRestart } from "../../stores/session-status";
import { isTurnEnd } from "../../stores/turn-ends";
import { markdownFirstLine } from "../markdown/plain-text";
import type { HelperGroupState } from "./model/helper-groups";
import type { PermissionRecord, TranscriptItem, TranscriptModel, UserMessageEvent } from "./model/model";

// A coworker may hand work to helpers, which have sessions of their own. Its chat shows them as cards.

/** A session that works for one of the chat's. */
export interface HelperSession {
  readonly sessionId: string;
  readonly parentId: string;
  readonly harness: string;
  /** The turn of the chat in which it was started, the first being 0. */
  readonly turn: number;
  /** At work, or waiting for the person. */
  readonly active: boolean;
}

const turnEndTimes = logReducer<readonly number[]>([], (times, event) =>
  isTurnEnd(event) ? [...times, event.at] : times,
);

/** `logs`: those of the chat's own sessions, in their order. */
export function listHelperSessions(
  sessions: readonly SessionListEntry[],
  parentIds: readonly string[],
  logs: readonly EventLog[],
): readonly HelperSession[] {
  const helpers = sessions.filter(({ parent_session_id: id }) => id !== null && parentIds.includes(id));
  if (helpers.length === 0) return [];
  const ends = logs.flatMap(turnEndTimes);
  return helpers
    .map(({ session_id, parent_session_id, harness, created_at, state }) => ({
      sessionId: session_id,
      parentId: parent_session_id ?? "",
      harness,
      turn: ends.filter((at) => at <= created_at).length,
      active: helperState(state, false) !== null,
    }))
    .sort((a, b) => (a.sessionId < b.sessionId ? -1 : 1));
}

/** Those for which the chat's work goes on, though its own turn may have ended. */
export const activeHelpers = (helpers: readonly HelperSession[]): readonly HelperSession[] =>
  helpers.filter(({ active }) => active);

type Waiting = Partial<Pick<SessionStatus, "pending_permission" | "pending_question">>;

export function helperState(state: SessionState, hasPendingAsk: boolean): "waiting" | "working" | null {
  if (hasPendingAsk) return "waiting";
  return isAtWork(state) ? "working" : null;
}

export function helperSessionState(
  status: Pick<SessionStatus, "state"> & Waiting,
  events: EventLog,
): HelperGroupState {
  const { state } = status;
  const open = helperState(state, waitsForPerson(status));
  if (open) return open;
  switch (state) {
    case "done":
      return "done";
    case "cancelled":
      return endedWithDone(events) ? "done" : "stopped";
    case "dead":
    case "detached":
      return "stopped";
    default:
      return stoppedByRestart(events) ? "stopped" : "failed";
  }
}

/** These may follow the end of the work. */
const AFTERTHOUGHTS: ReadonlySet<SessionEvent["type"]> = new Set([
  "workspace_result",
  "message_delivery",
  "message",
  "warning",
  "continuation_changed",
]);

function endedWithDone(events: EventLog): boolean {
  const isCancel = (event: SessionEvent) => event.type === "interrupted" && event.payload.reason === "cancel";
  return events.findLast((event) => !AFTERTHOUGHTS.has(event.type) && !isCancel(event))?.type === "done";
}

/** The first line that the coworker wrote in a session. */
const firstTextOf = logReducer<string | null>(null, (found, event) =>
  found !== null || event.type !== "text" ? found : markdownFirstLine(event.payload.text) || null,
);

/** What a helper's work is about, in a line: its title, what came of it, or how it began. */
export function helperTitle(events: EventLog): string | null {
  const given = events.findLast(({ type }) => type === "session_title");
  if (given?.type === "session_title") return given.payload.title;
  return lastDoneSummary(events) ?? firstTextOf(events);
}

export function lastDoneSummary(events: EventLog): string | null {
  const summaryOf = (event: SessionEvent) =>
    event.type === "done" && event.payload.summary !== null ? markdownFirstLine(event.payload.summary) : "";
  const last = events.findLast((event) => summaryOf(event) !== "");
  return last ? summaryOf(last) : null;
}

interface HelperTranscript {
  /** What the helper did, not what it said. */
  readonly steps: readonly TranscriptItem[];
  /** What it asks the person just now. */
  readonly ask: PermissionRecord | null;
}

export function buildHelperTranscript({ turns }: Pick<TranscriptModel, "turns">): HelperTranscript {
  const items = turns.flatMap((turn) => turn.items);
  const isOpen = (item: TranscriptItem) =>
    (item.type === "permission" || item.type === "step") &&
    (item.permission?.pending === true || item.permission?.native?.resolution === null);
  const ask = turns.flatMap(({ permissions }) => permissions).findLast(({ pending }) => pending);
  return {
    steps: items.filter((item) => item.type !== "text" && !isOpen(item)),
    ask: ask ? { ...ask, helper: true } : null,
  };
}

/** What a helper was asked to do, in the words of whoever asked. */
export function firstPersonMessageText(events: EventLog): string | null {
  const first = readFirstMessage(events);
  return first === null ? null : first.person_text || messageBody(first.text) || null;
}

const readFirstMessage = logReducer<UserMessageEvent["payload"] | null>(
  null,
  (found, event) =>
    found ?? (event.type === "user_message" && !event.payload.sender_session_id ? event.payload : null),
);
