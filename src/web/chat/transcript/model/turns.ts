import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { continuesLog, EMPTY_LOG, type EventLog } from "../../../stores/event-log";
import { isPersonCancel } from "../../../stores/turn-ends";
import { bringsAttachments, isBackgroundStopped } from "./events";
import type { UserMessageEvent } from "./model";

/** What happened from one end of the coworker's work to the next. */
export interface Turn {
  readonly events: readonly SessionEvent[];
  /** The same without calls and their results, of which there may be thousands. */
  readonly notes: readonly SessionEvent[];
  /** The work came to its end; otherwise it still goes on, or was stopped. */
  readonly completed: boolean;
}

interface GrowingTurn {
  readonly events: SessionEvent[];
  readonly notes: SessionEvent[];
  completed: boolean;
  closed: boolean;
}

function addTo({ events, notes }: GrowingTurn, event: SessionEvent): void {
  events.push(event);
  if (event.type !== "tool_call" && event.type !== "tool_result") notes.push(event);
}

/** Gives the turn that changed; -1: none. */
function addToTurns(turns: GrowingTurn[], event: SessionEvent): number {
  const last = turns.at(-1);
  const open = last?.closed === false ? last : undefined;
  if (event.type === "done") {
    if (!open) return -1;
    open.completed = true;
    open.closed = true;
    return turns.length - 1;
  }
  const lastClosed = turns.length - (open ? 2 : 1);
  if (belongsToClosedTurn(event, open, lastClosed)) {
    const closed = turns[lastClosed];
    if (closed) addTo(closed, event);
    return lastClosed;
  }
  const turn = open ?? { events: [], notes: [], completed: false, closed: false };
  if (!open) turns.push(turn);
  addTo(turn, event);
  turn.closed = isPersonCancel(event);
  return turns.length - 1;
}

function belongsToClosedTurn(event: SessionEvent, open: GrowingTurn | undefined, lastClosed: number) {
  // What the Runtime notes on its own begins no turn.
  if (event.type === "message_delivery" || event.type === "continuation_changed") return !open;
  if (!isBackgroundStopped(event) || lastClosed < 0) return false;
  return !open || open.events.every(({ type }) => type === "interrupted");
}

/** What the log tells of one message, found by its key. */
interface MessageFacts {
  readonly event?: UserMessageEvent;
  /** The turn that holds it; -1: none yet. */
  readonly turn: number;
  /** It came while the coworker was at work. */
  readonly inTurn: boolean;
  /** The latest news of its delivery. */
  readonly delivery?: EventOf<"message_delivery">;
  readonly deliveryTurn: number;
}

const UNKNOWN_MESSAGE: MessageFacts = { turn: -1, inTurn: false, deliveryTurn: -1 };

export type RequestResolution = EventOf<"permission_resolved" | "question_resolved">;

/** A session's log, read for its transcript. */
export interface SessionReading {
  readonly turns: readonly Turn[];
  /** The turns that changed, or of which more is known, since the reading before; null: all may have. */
  readonly changed: ReadonlySet<number> | null;
  /** Whether the next thing that the coworker does opens a new turn. */
  readonly ended: boolean;
  readonly lastSeq: number;
  readonly messages: ReadonlyMap<string, MessageFacts>;
  readonly resolutions: ReadonlyMap<string, RequestResolution>;
  /** The turn in which something was asked, by the request's id. */
  readonly requestTurns: ReadonlyMap<string, number>;
  /** Messages that another session sent, by key. */
  readonly relayed: ReadonlySet<string>;
  /** Messages that are not delivered yet, or may not have been. */
  readonly undelivered: ReadonlySet<string>;
  /** Messages whose delivery was told of before the first turn, by key. */
  readonly earlyDeliveries: ReadonlySet<string>;
  /** The last message of the person that came with files or documents; 0: none. */
  readonly lastAttachmentSeq: number;
}

/** Reads one session's log again and again; of a log that grew, only the new events. */
export function createSessionReader(): (log: EventLog) => SessionReading {
  let read = EMPTY_LOG;
  let state = createReadingState();
  return (log) => {
    const grew = read.length > 0 && (log === read || continuesLog(log, read));
    if (!grew) state = createReadingState();
    const changed = new Set<number>();
    for (const event of log === read ? [] : log.slice(grew ? read.length : 0)) state.add(event, changed);
    read = log;
    return { ...state.publish(changed), changed: grew ? changed : null };
  };
}

const KEPT_READERS = 16;
let readers: readonly { readonly log: EventLog; readonly read: (log: EventLog) => SessionReading }[] = [];

/** For whoever asks about a log now and then. The logs asked about last are read on where they grew. */
export function readSession(log: EventLog): SessionReading {
  const known = readers.find(
    (reader) => reader.log === log || (reader.log.length > 0 && continuesLog(log, reader.log)),
  );
  const read = known?.read ?? createSessionReader();
  readers = [{ log, read }, ...readers.filter((reader) => reader !== known).slice(0, KEPT_READERS - 1)];
  return read(log);
}

function createReadingState() {
  const growing: GrowingTurn[] = [];
  let turns: readonly Turn[] = [];
  const messages = new Map<string, MessageFacts>();
  const resolutions = new Map<string, RequestResolution>();
  const requestTurns = new Map<string, number>();
  const relayed = new Set<string>();
  const undelivered = new Set<string>();
  const earlyDeliveries = new Set<string>();
  let fileRequestTurns: number[] = [];
  let lastAttachmentSeq = 0;
  let lastSeq = 0;

  function addMessage(event: UserMessageEvent, turn: number, changed: Set<number>) {
    const { key, sender_session_id } = event.payload;
    if (bringsAttachments(event)) {
      lastAttachmentSeq = event.seq;
      // What was asked for before has now been given.
      for (const earlier of fileRequestTurns) changed.add(earlier);
      fileRequestTurns = [];
    }
    if (key === undefined) return;
    const known = messages.get(key) ?? UNKNOWN_MESSAGE;
    changed.add(known.deliveryTurn);
    if (sender_session_id) relayed.add(key);
    if (known.event) return;
    const before = growing[turn]?.events.slice(0, -1) ?? [];
    messages.set(key, { ...known, event, turn, inTurn: before.some(showsWork) });
  }

  function addDelivery(event: EventOf<"message_delivery">, turn: number, changed: Set<number>) {
    const { key, state } = event.payload;
    const known = messages.get(key) ?? UNKNOWN_MESSAGE;
    changed.add(known.deliveryTurn).add(known.turn);
    messages.set(key, { ...known, delivery: event, deliveryTurn: Math.max(turn, 0) });
    if (turn === -1) earlyDeliveries.add(key);
    if (state === "held" || state === "uncertain") undelivered.add(key);
    else undelivered.delete(key);
  }

  return {
    add(event: SessionEvent, changed: Set<number>) {
      const turn = addToTurns(growing, event);
      changed.add(turn);
      lastSeq = event.seq;
      switch (event.type) {
        case "user_message":
          addMessage(event, turn, changed);
          break;
        case "message_delivery":
          addDelivery(event, turn, changed);
          break;
        case "permission_request":
        case "question":
          requestTurns.set(event.payload.request_id, turn);
          break;
        case "permission_resolved":
        case "question_resolved":
          resolutions.set(event.payload.request_id, event);
          changed.add(requestTurns.get(event.payload.request_id) ?? -1);
          break;
        case "file_requested":
          fileRequestTurns.push(turn);
          break;
      }
    },

    /** Gives the turns as they are now; those that did not change stay the same objects. */
    publish(changed: Set<number>) {
      for (const index of changed) if (!growing[index]) changed.delete(index);
      if (changed.size > 0) {
        const next = turns.slice();
        for (const index of changed) {
          const { events, notes, completed } = growing[index] as GrowingTurn;
          const known = next[index];
          if (known?.events.length !== events.length || known.completed !== completed)
            next[index] = {
              events: known?.events.length === events.length ? known.events : events.slice(),
              notes: known?.notes.length === notes.length ? known.notes : notes.slice(),
              completed,
            };
        }
        turns = next;
      }
      return {
        turns,
        ended: growing.at(-1)?.closed ?? true,
        lastSeq,
        messages,
        resolutions,
        requestTurns,
        relayed,
        undelivered,
        earlyDeliveries,
        lastAttachmentSeq,
      };
    },
  };
}

const showsWork = ({ type }: SessionEvent) =>
  type === "text" || type === "tool_call" || type === "user_message";
