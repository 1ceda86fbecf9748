import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { type EventLog, logReducer } from "../../../stores/event-log";
import { memoizeByObject } from "../../../stores/memo";
import { isTurnEnd } from "../../../stores/turn-ends";

const TALK: ReadonlySet<SessionEvent["type"]> = new Set([
  "text",
  "user_message",
  "message",
  "message_delivery",
  "interrupted",
]);

const countTalk = logReducer({ count: 0, ended: true }, (known, event) => {
  const ended = isTurnEnd(event);
  const begins = known.ended && event.type !== "message_delivery";
  return ended || begins || TALK.has(event.type)
    ? { count: known.count + 1, ended: ended || (known.ended && !begins) }
    : known;
});

/**
 * Another text whenever somebody said something in the session, or a turn began or ended there. What is made of the
 * talk of many sessions stays as it is while they only work.
 */
export const talkMark = memoizeByObject(
  (log: EventLog): string => `${log.at(0)?.seq ?? 0}:${countTalk(log).count}`,
);
