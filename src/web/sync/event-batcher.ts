import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { SocketFrame } from "@mivo/shared/runtime/protocol/socket-frames";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { Schedule } from "@mivo/shared/values/schedule";
import { applyTextDeltas } from "../stores/live-text";
import { appendEventBatch } from "../stores/session-events";
import { applySessionStatuses, getSessionStatus } from "../stores/sessions";

/** Gathers what the event socket sends, so that the stores change once per batch. */
interface FrameBatcher<Frame> {
  add(frame: Frame): void;
  /** Hands the batch to the stores now. */
  flush(): void;
  /** Forgets the batch. */
  drop(): void;
}

/** One frame of the screen. */
const BATCH_MS = 16;
const LONGEST_BATCH_MS = 200;

/** A batch of events ends when they pause, and soon enough for the person when they do not. */
export function createEventBatcher(
  schedule: Schedule,
  now: () => number = Date.now,
): FrameBatcher<Pick<SocketFrame<"event">, "session_id" | "event">> {
  let pending = new Map<string, SessionEvent[]>();
  let deadline: number | null = null;
  let cancel = () => {};

  function drop() {
    cancel();
    deadline = null;
    pending = new Map();
  }
  function flush() {
    const batch = pending;
    drop();
    appendEventBatch(batch);
  }
  return {
    add({ session_id, event }) {
      const events = pending.get(session_id);
      if (events) events.push(event);
      else pending.set(session_id, [event]);
      deadline ??= now() + LONGEST_BATCH_MS;
      cancel();
      cancel = schedule(flush, Math.max(0, Math.min(BATCH_MS, deadline - now())));
    },
    flush,
    drop,
  };
}

export function createTextDeltaBatcher(schedule: Schedule): FrameBatcher<SocketFrame<"text_delta">> {
  let pending: SocketFrame<"text_delta">[] = [];
  let cancel: (() => void) | null = null;

  function drop() {
    cancel?.();
    cancel = null;
    pending = [];
  }
  function flush() {
    const batch = pending;
    drop();
    if (batch.length > 0) applyTextDeltas(batch);
  }
  return {
    add(delta) {
      pending.push(delta);
      cancel ??= schedule(flush, BATCH_MS);
    },
    flush,
    drop,
  };
}

/**
 * A status counts at once, and what follows it closely is gathered: each one costs more the more chats there are, and a
 * teammate who is removed may leave thousands of them.
 */
export function createStatusBatcher(
  schedule: Schedule,
  now: () => number = Date.now,
): FrameBatcher<SessionStatus> {
  let pending = new Map<string, { readonly status: SessionStatus; readonly before: unknown }>();
  let cancel: (() => void) | null = null;

  function drop() {
    cancel?.();
    cancel = null;
    pending = new Map();
  }
  function flush() {
    const batch = pending;
    drop();
    if (batch.size === 0) return;
    const startedAt = now();
    // What the page has read by itself meanwhile is newer.
    const current = [...batch].filter(([id, { before }]) => getSessionStatus(id) === before);
    applySessionStatuses(current.map(([, { status }]) => status));
    // While more and more comes, the page has as much time for the person as it takes for the news.
    cancel = schedule(flush, Math.max(BATCH_MS, now() - startedAt));
  }
  return {
    add(status) {
      const id = status.session_id;
      pending.set(id, { status, before: getSessionStatus(id) });
      if (!cancel) flush();
    },
    flush,
    drop,
  };
}
