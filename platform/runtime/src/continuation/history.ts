/*
 * Serves a chat's history page by page without keeping anything between calls: the cursor holds
 * the whole position. `readHistory` finds the chat through a session and pulls entries from nested
 * generators, which read sessions and events only as the page needs them. Each entry comes with
 * the place right after it, and the place after the last accepted entry becomes the next cursor.
 * Entries must therefore come in the same order on each call.
 */
import { digestOf } from "@mivo/node/digest";
import type { Chat } from "@mivo/shared/records/chat";
import type { ContinuationSummary } from "@mivo/shared/runtime/protocol/continuation-status";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import {
  FRAGMENT_BYTES,
  HISTORY_EVENT_TYPES,
  type HistoryFragment,
  type HistoryPage,
  type HistorySegment,
} from "@mivo/shared/runtime/protocol/tools/continuation";
import { z } from "zod";
import { readCursor, writeCursor } from "../cursor";
import type { Records } from "../records/records";
import { refuse } from "../refusal";
import type { SessionStore } from "../sessions/store";
import type { Move, MoveStore } from "./store";

// A chat's history over all its sessions, in pages: each session with its moves first, then its events in pieces.

const CountSchema = z.int().min(0);
/** Where a page begins: in which session of the chat, and what was sent of that before. */
const PlaceSchema = z.strictObject({
  session: CountSchema,
  /** How many of the entries that stand before its events. */
  heads: CountSchema,
  /** The last event that was sent whole. */
  seq: CountSchema,
  /** How many bytes of the next one. */
  offset: CountSchema,
});
type Place = z.infer<typeof PlaceSchema>;
const BEGINNING: Place = { session: 0, heads: 0, seq: 0, offset: 0 };

/**
 * Size of one read from the store, independent of the page limits.
 */
const EVENTS_AT_ONCE = 200;

export interface HistoryRequest {
  readonly session_id: string;
  readonly limit: number;
  readonly max_bytes: number;
  readonly cursor?: string | undefined;
}

type Entry = HistoryPage["entries"][number];
type Placed = { readonly entry: Entry; readonly next: Place };

interface HistoryPorts {
  readonly records: Records;
  readonly store: SessionStore;
  readonly moves: MoveStore;
}

export function readHistory(
  { records, store, moves }: HistoryPorts,
  { session_id, limit, max_bytes, cursor }: HistoryRequest,
): HistoryPage {
  const id = store.chatOf(session_id)?.id;
  const chat = records.read("chats", id ?? "")?.value;
  if (id === undefined || !chat) refuse("session_not_found", "The chat does not exist", { session_id });

  const entries: Entry[] = [];
  let bytes = 0;
  let next_cursor: string | null = null;
  let place = cursor === undefined ? BEGINNING : readCursor(PlaceSchema, cursor);
  for (const { entry, next } of entriesFrom(chat, place)) {
    const size = entry.kind === "event" ? Buffer.byteLength(entry.payload_json) : 0;
    // The first entry is accepted even above `max_bytes`, so an oversized piece cannot block
    // paging. With `max_bytes` 1000 and two pieces of 600, the second is left out and `place`
    // still points before it. The cursor stays null when the entries run out, even on an exactly
    // full page.
    if (entries.length === limit || (entries.length > 0 && bytes + size > max_bytes)) {
      next_cursor = writeCursor(place);
      break;
    }
    entries.push(entry);
    bytes += size;
    place = next;
  }
  return { root_session_id: id, entries, next_cursor };

  function* entriesFrom({ session_ids }: Chat, from: Place): Generator<Placed> {
    for (let session = from.session; session < session_ids.length; session += 1) {
      // Only the session named by the cursor resumes midway; later ones start from zero.
      const own = session === from.session ? from : { ...BEGINNING, session };
      const segment = segmentOf(session_ids[session] ?? "");
      const heads: readonly Entry[] = [segment, ...moves.allFrom(segment.session_id).map(summaryOf)];
      // Spreading `own` keeps `seq` and `offset`, so a move added at the end of the list between
      // two pages is sent without restarting the events.
      for (const [index, entry] of heads.entries())
        if (index >= own.heads) yield { entry, next: { ...own, heads: index + 1 } };
      yield* piecesOf(segment, { ...own, heads: heads.length });
    }
  }

  function segmentOf(session: string): HistorySegment {
    const [first] = store.eventsAfter(session, 0, 1);
    const carriesWork = first?.type === "user_message" && moves.into(session) !== null;
    // Events past `through_seq` are not sent. It comes from the latest move, or from the last
    // stored event where that gives none.
    return {
      kind: "segment",
      session_id: session,
      complete_from_start: true,
      through_seq: moves.latest(session)?.throughSeq ?? store.lastSeq(session),
      opener_seq: carriesWork && first.payload.source === "spawn" ? first.seq : null,
    };
  }

  function* piecesOf(segment: HistorySegment, from: Place): Generator<Placed> {
    const { session_id: session, through_seq, opener_seq } = segment;
    let { seq, offset } = from;
    for (;;) {
      const events = store.eventsAfter(session, seq, EVENTS_AT_ONCE);
      if (events.length === 0) return;
      for (const event of events) {
        if (event.seq > through_seq) return;
        if (event.seq !== opener_seq)
          for (const piece of fragments(session, event, offset)) {
            const end = piece.payload_offset + Buffer.byteLength(piece.payload_json);
            const isWhole = end === piece.payload_bytes;
            // An unfinished event keeps the `seq` before it, so the next read returns it again. If
            // event 8 follows 7 and is cut at byte 100 of 250, the place is 7 with offset 100;
            // once whole, it is 8 with offset 0.
            const next = isWhole ? { seq: event.seq, offset: 0 } : { seq, offset: end };
            yield { entry: piece, next: { ...from, ...next } };
          }
        // Skipped events must advance `seq` too, or the outer loop would read the same batch
        // forever.
        seq = event.seq;
        offset = 0;
      }
    }
  }
}

function summaryOf({ start, status, throughSeq }: Move): ContinuationSummary {
  const { handoff: _, phase_session_ids: __, retry_outcome: ___, ...summary } = status;
  return {
    ...summary,
    kind: "continuation",
    ...(start.reason === "removed" && { app_removed: true }),
    target_committed: throughSeq !== null,
  };
}

function* fragments(session_id: string, event: SessionEvent, from: number): Generator<HistoryFragment> {
  const type = HISTORY_EVENT_TYPES.find((known) => known === event.type);
  if (!type) return;
  const payload = Buffer.from(JSON.stringify(event.payload));
  // Size and digest cover the whole payload, so each piece lets a reader check the reassembled
  // bytes.
  const whole = {
    kind: "event" as const,
    session_id,
    seq: event.seq,
    at: event.at,
    place: event.place,
    type,
    payload_bytes: payload.length,
    payload_sha256: digestOf(payload),
  };
  for (let start = from; start < payload.length; ) {
    const end = characterEnd(payload, start + FRAGMENT_BYTES);
    yield { ...whole, payload_offset: start, payload_json: payload.toString("utf8", start, end) };
    start = end;
  }
}

/** The last place up to `end` that is between two characters. */
function characterEnd(text: Buffer, end: number): number {
  // UTF-8 continuation bytes match 10xxxxxx, so the cut steps back to a character's first byte.
  // For "a€" (1 + 3 bytes) and `end` 2, it returns 1. Pieces of at least four bytes guarantee
  // progress.
  let place = Math.min(end, text.length);
  while (place < text.length && ((text[place] ?? 0) & 0xc0) === 0x80) place -= 1;
  return place;
}
