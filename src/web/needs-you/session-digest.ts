import { fullToolInput, type SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf, isInstruction, type MessageAuthor } from "@mivo/shared/runtime/protocol/message-author";
import { wordsOf } from "@mivo/shared/runtime/protocol/message-words";
import { isHelperTool, toolDescription } from "@mivo/shared/tools/classify";
import { HELPER_TOOLS } from "@mivo/shared/tools/tables";
import { EMPTY_LOG, type EventLog, logReducer } from "../stores/event-log";
import { onAppDataReset } from "../stores/lifecycle";
import { isTurnEnd } from "../stores/turn-ends";

/** What lists of chats tell of a session's events. */
export interface SessionDigest {
  readonly lastAt: number | null;
  /** When the last event came that is news to whoever reads the chat. */
  readonly newsAt: number | null;
  /** The same for whoever reads the thread. The session's first message counts by itself. */
  readonly threadNewsAt: number | null;
  readonly firstMessage: { readonly author: MessageAuthor; readonly at: number } | null;
  readonly lastSaid: Said | null;
  /** When a turn was last done or interrupted. */
  readonly endedAt: number | null;
  readonly lastError: string | undefined;
  /** What the coworker wrote first, as markdown. */
  readonly firstText: string | null;
  /** The calls of tools that may have started a helper within the session, while they run. */
  readonly helperCalls: ReadonlyMap<string, HelperCall>;
}

export interface Said {
  readonly text: string;
  readonly at: number;
  readonly seq: number;
}

interface HelperCall {
  readonly tool: string;
  readonly task: string | null;
}

const NO_CALLS: SessionDigest["helperCalls"] = new Map();

const EMPTY_DIGEST: SessionDigest = {
  lastAt: null,
  newsAt: null,
  threadNewsAt: null,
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
  const { at, seq } = event;
  const latest = (time: number | null) => Math.max(time ?? 0, at);
  const isFirstMessage = event.type === "user_message" && digest.firstMessage === null;
  return {
    lastAt: latest(digest.lastAt),
    newsAt: isNews(event) ? latest(digest.newsAt) : digest.newsAt,
    threadNewsAt: isRelayed(event) || isFirstMessage ? digest.threadNewsAt : latest(digest.threadNewsAt),
    firstMessage: isFirstMessage ? { author: authorOf(event.payload), at } : digest.firstMessage,
    lastSaid:
      event.type === "text" || (event.type === "user_message" && !isInstruction(event.payload))
        ? { text: wordsOf(event.payload), at, seq }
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

/** Whether an event that tells nothing new came at that very time. */
export const isSilentAt = (log: EventLog, at: number, tells: (event: SessionEvent) => boolean): boolean =>
  log.findLast((event) => event.at < at || (event.at === at && !tells(event)))?.at === at;
