import type { SessionEvent } from "@mivo/shared/runtime/events";
import { isBareOpening, messageBody } from "@mivo/shared/runtime/message-markers";
import { matchMessageMarkers } from "@mivo/shared/runtime/shared-documents";
import { continuesLog, type EventLog } from "../../stores/event-log";
import type { OutgoingEntry } from "../../stores/send-queue";
import type { TurnUserMessage, UserMessageEvent } from "./model";
import type { SessionReading } from "./turns";

export function isPersonCancel(event: SessionEvent | undefined): boolean {
  return (
    event?.type === "interrupted" && event.payload.reason === "cancel" && event.payload.origin === "person"
  );
}

export const isTurnEnd = (event: SessionEvent | undefined): boolean =>
  event?.type === "done" || isPersonCancel(event);

export const isBackgroundStopped = (
  event: SessionEvent,
): event is Extract<SessionEvent, { readonly type: "warning" }> =>
  event.type === "warning" && event.payload.code === "antigravity_background_stopped";

/** The first message that another session sent. */
export function firstRelayedMessage(events: Iterable<SessionEvent>): UserMessageEvent | undefined {
  for (const event of events)
    if (event.type === "user_message" && event.payload.source === "send" && event.payload.sender_session_id)
      return event;
  return undefined;
}

/** Whether a message of the person came with files or documents. */
export function bringsAttachments({ payload }: UserMessageEvent): boolean {
  const { text, attachments, person_text, sender_session_id } = payload;
  if (sender_session_id) return false;
  if (attachments && attachments.length > 0) return true;
  return person_text !== undefined && matchMessageMarkers(messageBody(text), [], person_text) !== null;
}

const REMEMBERED_LOGS = 16;

/** Reduces logs to a value. Of a log that grew out of one read lately, only the new events are read. */
function logReducer<Value>(
  start: Value,
  add: (value: Value, event: SessionEvent) => Value,
): (log: EventLog) => Value {
  let known: readonly { readonly log: EventLog; readonly value: Value }[] = [];
  return (log) => {
    const earlier = known.find((entry) => entry.log === log || isBegunBy(log, entry.log));
    if (earlier?.log === log) return earlier.value;
    let value = earlier ? earlier.value : start;
    for (const event of log.slice(earlier?.log.length)) value = add(value, event);
    known = [{ log, value }, ...known.filter((entry) => entry !== earlier).slice(0, REMEMBERED_LOGS - 1)];
    return value;
  };
}

const isBegunBy = (log: EventLog, earlier: EventLog) => earlier.length > 0 && continuesLog(log, earlier);

/** How many turns have ended. */
export const countDones = logReducer(0, (count, event) => (isTurnEnd(event) ? count + 1 : count));

/** The messages of a send queue as the transcript shows them, each once. */
export function uniqueOutgoing(outgoing: readonly OutgoingEntry[]): readonly OutgoingEntry[] {
  const seen = new Set<string | number>();
  return outgoing.filter(({ id, text, options }) => {
    const identity = options?.key ?? id;
    if (seen.has(identity) || isBareOpening(text)) return false;
    seen.add(identity);
    return true;
  });
}

/**
 * By entry, the turn in which its message stands, or should: a message that was sent, but is not in the session
 * yet, belongs to the turn after those that had ended by then.
 */
export function outgoingTurnIndex(
  { messages, relayed }: Pick<SessionReading, "messages" | "relayed">,
  outgoing: readonly OutgoingEntry[],
): ReadonlyMap<number, number> {
  const turns = new Map<number, number>();
  for (const { id, options, queued, afterDones } of outgoing) {
    const key = options?.key ?? "";
    const known = messages.get(key);
    if (known?.event?.payload.source === "send" && !relayed.has(key)) turns.set(id, known.turn);
    else if (!queued) turns.set(id, afterDones);
  }
  return turns;
}

export function outgoingUserMessage({ id, text, queued, options }: OutgoingEntry): TurnUserMessage {
  const change = options?.limitChange;
  return {
    id,
    text,
    ...(options?.personText !== undefined && { personText: options.personText }),
    ...(options?.key !== undefined && { key: options.key }),
    ...(change && change.changed !== false && !queued && { limitsChanged: true as const }),
  };
}
