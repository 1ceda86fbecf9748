import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import type { Schedule } from "@mivo/shared/values/schedule";
import {
  appendSessionEvents,
  dropCopiedEvents,
  getSessionEvents,
  isCopiedEvent,
} from "../stores/session-events";
import { setHistoryLoadState, setHistorySource, setOlderHistory } from "../stores/session-history";

// A person opens a chat to see its end. So that comes first, whatever stands before it, and all that is older
// follows in pieces that leave the page free for what the person does meanwhile.

interface HistoryPagesOptions {
  readonly schedule: Schedule;
  tools(): RuntimeCaller | null;
  /** Has the event socket send what happens in the session after that event. */
  follow(sessionId: string, afterSeq?: number): void;
  unfollow(sessionId: string): void;
}

/** What a session's log in this page still lacks at its beginning. */
interface OlderPart {
  /** Read already, from the last page to the first. */
  readonly pages: (readonly SessionEvent[])[];
  nextBefore: number | null;
}

const BETWEEN_PAGES_MS = 16;

export function createHistoryPages({ schedule, tools, follow, unfollow }: HistoryPagesOptions) {
  const followed = new Set<string>();
  const readings = new Map<string, AbortController>();
  const olderParts = new Map<string, OlderPart>();

  const readPage = (caller: RuntimeCaller, session_id: string, before_seq: number, signal: AbortSignal) =>
    caller.call(sessionTools.events, { session_id, before_seq }, { signal });

  /** Runs one reading of the session; the next `watch` takes up what it could not finish. */
  async function read(id: string, work: (signal: AbortSignal) => Promise<void>) {
    const reading = new AbortController();
    readings.set(id, reading);
    try {
      await work(reading.signal);
    } finally {
      if (readings.get(id) === reading) readings.delete(id);
    }
  }

  async function open(caller: RuntimeCaller, id: string, signal: AbortSignal) {
    const page = await readPage(caller, id, Number.MAX_SAFE_INTEGER, signal);
    if (signal.aborted) return;
    if (!page.ok) return follow(id);
    const last = page.data.events.at(-1);
    if (!last) {
      setHistorySource(id, { source: "network", throughSeq: 0 });
      return follow(id);
    }
    const isWhole = !page.data.previous_seq;
    const shown = isWhole ? page.data.events : fromTurnStart(page.data.events);
    const firstSeq = shown[0]?.seq ?? last.seq;
    dropCopiedEvents(id, firstSeq);
    const heldFrom = Math.min(getSessionEvents(id).at(0)?.seq ?? firstSeq, firstSeq);
    if (!isWhole && heldFrom > 1) {
      olderParts.set(id, { pages: [], nextBefore: heldFrom });
      setOlderHistory(id, { pending: true });
    }
    appendSessionEvents(id, shown);
    setHistorySource(id, { source: "network", firstSeq, throughSeq: last.seq });
    follow(id, last.seq);
    await readOlder(caller, id, signal);
  }

  async function readOlder(caller: RuntimeCaller, id: string, signal: AbortSignal) {
    const part = olderParts.get(id);
    if (!part) return;
    setHistoryLoadState(id, null);
    while (part.nextBefore !== null) {
      await new Promise<void>((resolve) => schedule(resolve, BETWEEN_PAGES_MS));
      if (signal.aborted) return;
      const page = await readPage(caller, id, part.nextBefore, signal);
      if (signal.aborted) return;
      if (!page.ok) {
        // A lost connection is told of elsewhere, and the next one goes on here.
        if (caller === tools() && page.error.code !== "runtime_unreachable")
          setHistoryLoadState(id, "failed", page.error.code);
        return;
      }
      part.pages.push(page.data.events);
      part.nextBefore = page.data.previous_seq ?? null;
    }
    olderParts.delete(id);
    const older = part.pages.toReversed().flat();
    setOlderHistory(id, null);
    appendSessionEvents(id, older);
  }

  function stopReading(id: string) {
    readings.get(id)?.abort();
    readings.delete(id);
  }

  return {
    watch(id: string): void {
      const caller = tools();
      // Whatever is to be followed is named again once there is one.
      if (!caller || readings.has(id)) return;
      if (!followed.has(id)) {
        followed.add(id);
        if (!holdsOwnEvents(id)) {
          void read(id, (signal) => open(caller, id, signal));
          return;
        }
        follow(id);
      }
      // The person left, or the connection was lost, before the beginning had come.
      if (olderParts.has(id)) void read(id, (signal) => readOlder(caller, id, signal));
    },
    unwatch(id: string): void {
      followed.delete(id);
      stopReading(id);
      unfollow(id);
    },
    /** The Runtime's store was replaced. */
    reset(): void {
      for (const id of [...readings.keys()]) stopReading(id);
      for (const id of olderParts.keys()) setOlderHistory(id, null);
      olderParts.clear();
      followed.clear();
    },
  };
}

/** Whether any of the session's events came from the Runtime itself. */
const holdsOwnEvents = (id: string): boolean =>
  getSessionEvents(id).findLast((event) => !isCopiedEvent(event)) !== undefined;

/** Without the end of a turn whose beginning is not there. */
function fromTurnStart(events: readonly SessionEvent[]): readonly SessionEvent[] {
  const end = events.findIndex(({ type }) => type === "done");
  const start =
    end === -1 ? -1 : events.findIndex(({ type }, index) => index > end && type === "user_message");
  return start === -1 ? events : events.slice(start);
}
