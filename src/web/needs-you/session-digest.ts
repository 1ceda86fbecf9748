import { fullToolInput, isLater, type Moment, type SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf, isInstruction, type MessageAuthor } from "@mivo/shared/runtime/protocol/message-author";
import { wordsOf } from "@mivo/shared/runtime/protocol/message-words";
import { isHelperTool, toolDescription } from "@mivo/shared/tools/classify";
import { HELPER_TOOLS } from "@mivo/shared/tools/tables";
import { EMPTY_LOG, type EventLog, logReducer } from "../stores/event-log";
import { onAppDataReset } from "../stores/lifecycle";
import { isTurnEnd } from "../stores/turn-ends";

/** What lists of chats tell of a session's events. */
interface SessionDigest {
  readonly last: Moment | null;
  /** When the last event came that is news to whoever reads the chat. */
  readonly news: Moment | null;
  /** The same for whoever reads the thread. The session's first message counts by itself. */
  readonly threadNews: Moment | null;
  readonly firstMessage: (Moment & { readonly author: MessageAuthor }) | null;
  readonly lastSaid: Said | null;
  /** When a turn was last done or interrupted. */
  readonly endedAt: number | null;
  readonly lastError: string | undefined;
  /** What the coworker wrote first, as markdown. */
  readonly firstText: string | null;
  /** The calls of tools that may have started a helper within the session, while they run. */
  readonly helperCalls: ReadonlyMap<string, HelperCall>;
}

export interface Said extends Moment {
  readonly text: string;
}

interface HelperCall {
  readonly tool: string;
  readonly task: string | null;
}

const NO_CALLS: SessionDigest["helperCalls"] = new Map();

const EMPTY_DIGEST: SessionDigest = {
  last: null,
  news: null,
  threadNews: null,
  firstMessage: null,
  lastSaid: null,
  endedAt: null,
  lastError: undefined,
  firstText: null,
  helperCalls: NO_CALLS,
};

/** It came from another session, whose own events tell of it. */
export const isRelayed = (event: SessionEvent): boolean =>
  event.type === "message" && event.payload.from_session !== null;

/** The person's own messages, and those that came from another session, are no news. */
export const isNews = (event: SessionEvent): boolean => event.type !== "user_message" && !isRelayed(event);

const HELPER_TOOL_NAMES: ReadonlySet<string> = new Set(
  [...HELPER_TOOLS.values()].flatMap((tools) => [...tools]),
);

function withEvent(digest: SessionDigest, event: SessionEvent): SessionDigest {
  const { at, place } = event;
  const moment: Moment = { at, place };
  const isFirstMessage = event.type === "user_message" && digest.firstMessage === null;
  return {
    last: moment,
    news: isNews(event) ? moment : digest.news,
    threadNews: isRelayed(event) || isFirstMessage ? digest.threadNews : moment,
    firstMessage: isFirstMessage ? { ...moment, author: authorOf(event.payload) } : digest.firstMessage,
    lastSaid:
      event.type === "text" || (event.type === "user_message" && !isInstruction(event.payload))
        ? { ...moment, text: wordsOf(event.payload) }
        : digest.lastSaid,
    endedAt: event.type === "done" || event.type === "interrupted" ? at : digest.endedAt,
    lastError: event.type === "error" ? event.payload.message : digest.lastError,
    firstText:
      digest.firstText ?? (event.type === "text" && event.payload.text.trim() ? event.payload.text : null),
    helperCalls: helperCallsAfter(digest.helperCalls, event),
  };
}

function helperCallsAfter(
  calls: SessionDigest["helperCalls"],
  event: SessionEvent,
): SessionDigest["helperCalls"] {
  if (isTurnEnd(event)) return NO_CALLS;
  if (event.type === "tool_call" && HELPER_TOOL_NAMES.has(event.payload.tool)) {
    const { call_id, tool } = event.payload;
    return new Map(calls).set(call_id, { tool, task: toolDescription(fullToolInput(event.payload)) });
  }
  if (event.type !== "tool_result" || !calls.has(event.payload.call_id)) return calls;
  return new Map([...calls].filter(([id]) => id !== event.payload.call_id));
}

/** One reader for each session, so that a new event costs the same however many sessions are at work. */
const readers = new Map<string, (log: EventLog) => SessionDigest>();
onAppDataReset(() => readers.clear());

export function digestOf(sessionId: string, log: EventLog): SessionDigest {
  if (log === EMPTY_LOG) return EMPTY_DIGEST;
  const read = readers.get(sessionId) ?? logReducer(EMPTY_DIGEST, withEvent);
  readers.set(sessionId, read);
  return read(log);
}

/** The helpers that work inside the session, by their calls. */
export const helpersWithin = (
  { helperCalls }: SessionDigest,
  harness: string,
): readonly (readonly [callId: string, call: HelperCall])[] =>
  [...helperCalls].filter(([, { tool }]) => isHelperTool(harness, tool));

/** Whether an event that tells nothing new came at that very moment. */
export function isSilentAt(log: EventLog, moment: Moment, tells: (event: SessionEvent) => boolean): boolean {
  const found = log.findLast(
    (event) => isLater(moment, event) || (isSameMoment(moment, event) && !tells(event)),
  );
  return found !== undefined && isSameMoment(moment, found);
}

export const isSameMoment = (one: Moment, other: Moment): boolean =>
  !isLater(one, other) && !isLater(other, one);

export const latestOf = (moments: readonly (Moment | null)[]): Moment | null =>
  moments.reduce(
    (latest, moment) => (latest && !(moment && isLater(moment, latest)) ? latest : moment),
    null,
  );
