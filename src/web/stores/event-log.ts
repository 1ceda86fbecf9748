import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";

/** A session's events by number, each number once. It never changes; an ordinary list of events will do too. */
export interface EventLog extends Iterable<SessionEvent> {
  readonly length: number;
  at(index: number): SessionEvent | undefined;
  slice(start?: number, end?: number): readonly SessionEvent[];
  findLast(test: (event: SessionEvent) => boolean): SessionEvent | undefined;
}

// A log and the longer ones that grew out of it share one list, of which each shows its own first part. So a new
// event costs the same in a short session and in one of ten thousand events.
const sharedLists = new WeakMap<EventLog, SessionEvent[]>();

export const EMPTY_LOG: EventLog = logOf([]);

/** Shows the events that the list holds now. Others may be added behind them; nothing else about it may change. */
export function logOf(events: SessionEvent[]): EventLog {
  const length = events.length;
  const place = (index: number) => (index < 0 ? Math.max(length + index, 0) : Math.min(index, length));
  const log: EventLog = {
    length,
    at: (index) => (index < length ? events[index < 0 ? length + index : index] : undefined),
    slice: (start = 0, end = length) => events.slice(place(start), place(end)),
    findLast(test) {
      for (let index = length - 1; index >= 0; index -= 1) {
        const event = events[index] as SessionEvent;
        if (test(event)) return event;
      }
      return undefined;
    },
    *[Symbol.iterator]() {
      for (let index = 0; index < length; index += 1) yield events[index] as SessionEvent;
    },
  };
  sharedLists.set(log, events);
  return log;
}

/** Whether `log` is `earlier` with nothing but later events behind it, so that only those need to be read. */
export function continuesLog(log: EventLog, earlier: EventLog): boolean {
  const shared = sharedLists.get(log);
  return (
    earlier.length === 0 ||
    (shared !== undefined && shared === sharedLists.get(earlier) && earlier.length <= log.length)
  );
}

interface MergedLog {
  readonly log: EventLog;
  /** The events that the log did not hold yet, in the order in which they came. */
  readonly added: readonly SessionEvent[];
}

export function mergeEvents(log: EventLog, incoming: Iterable<SessionEvent>): MergedLog {
  const added: SessionEvent[] = [];
  const addedSeqs = new Set<number>();
  let last = log.at(-1)?.seq ?? -1;
  let inOrder = true;
  for (const event of incoming) {
    if (event.seq > last) last = event.seq;
    else if (addedSeqs.has(event.seq) || hasSeq(log, event.seq)) continue;
    else inOrder = false;
    added.push(event);
    addedSeqs.add(event.seq);
  }
  if (added.length === 0) return { log, added };
  return { log: inOrder ? append(log, added) : logOf(sorted([...log, ...added])), added };
}

/** The log without the events that fail the test. */
export function filterLog(log: EventLog, keep: (event: SessionEvent) => boolean): EventLog {
  return logOf(log.slice().filter(keep));
}

function append(log: EventLog, added: readonly SessionEvent[]): EventLog {
  const shared = sharedLists.get(log);
  // Another log has grown out of this one already: the place behind its last event is taken.
  const events = shared?.length === log.length && log !== EMPTY_LOG ? shared : [...log];
  for (const event of added) events.push(event);
  return logOf(events);
}

const sorted = (events: SessionEvent[]) => events.sort((a, b) => a.seq - b.seq);

const hasSeq = (log: EventLog, seq: number): boolean => findSeq(log, seq) !== undefined;

/** The event of this number. */
export function findSeq(log: EventLog, seq: number): SessionEvent | undefined {
  let low = 0;
  let high = log.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if ((log.at(middle)?.seq ?? 0) < seq) low = middle + 1;
    else high = middle;
  }
  const event = log.at(low);
  return event?.seq === seq ? event : undefined;
}

const REMEMBERED_LOGS = 16;

/** Reduces logs to a value. Of a log that grew out of one read lately, only the new events are read. */
export function logReducer<Value>(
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
