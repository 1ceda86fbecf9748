import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { createSignal } from "@mivo/shared/stores/signal";
import { createKeyedStore, useKeyedSelector, useKeyedStore } from "./keyed-store";
import { onAppDataReset } from "./lifecycle";
import { stopsWriting } from "./turn-ends";

/** The text that a coworker is writing right now. */
export interface LiveText {
  /** The text block that it will become. */
  readonly messageId: string;
  readonly text: string;
  /** The number of the piece expected next. */
  readonly next: number;
  /** A piece was missed: the text no longer grows, and the whole block arrives as an event. */
  readonly frozen: boolean;
}

/** One streamed piece of a text block. */
export interface TextDelta {
  readonly session_id: string;
  readonly message_id: string;
  readonly index: number;
  readonly delta: string;
}

const liveTextStore = createKeyedStore<LiveText>();
/** By session: the blocks that have arrived whole, for which late pieces may still come. */
const finishedBlocks = new Map<string, Set<string>>();
const textWritten = createSignal<[sessionIds: ReadonlySet<string>]>();

onAppDataReset(resetLiveText);

/** Takes a batch of pieces, as one change. */
export function applyTextDeltas(deltas: readonly TextDelta[]): void {
  const changed = new Map<string, LiveText>();
  for (const delta of deltas) {
    const id = delta.session_id;
    if (finishedBlocks.get(id)?.has(delta.message_id)) continue;
    changed.set(id, withDelta(changed.get(id) ?? liveTextStore.get(id), delta));
  }
  liveTextStore.setAll(changed);
  const sessionIds = new Set(deltas.map(({ session_id }) => session_id));
  if (sessionIds.size > 0) textWritten.emit(sessionIds);
}

function withDelta(live: LiveText | undefined, { message_id, index, delta }: TextDelta): LiveText {
  const next = index + 1;
  // After an outage the Runtime gives all of the text again, as its first piece.
  if (index === 0 || live?.messageId !== message_id)
    return { messageId: message_id, text: index === 0 ? delta : "", next, frozen: index !== 0 };
  if (live.frozen || index !== live.next) return { ...live, next, frozen: true };
  return { ...live, text: live.text + delta, next };
}

/** Hears which sessions just wrote, whether or not the text is shown. */
export const onTextDeltas = textWritten.subscribe;

/** Ends the live texts that the sessions' new events replace. */
export function endLiveText(added: ReadonlyMap<string, readonly SessionEvent[]>): void {
  const ended: [string, undefined][] = [];
  for (const [sessionId, events] of added) {
    for (const event of events)
      if (event.type === "text") noteFinishedBlock(sessionId, event.payload.message_id);
    const live = liveTextStore.get(sessionId);
    if (live && events.some((event) => endsLiveText(event, live))) ended.push([sessionId, undefined]);
  }
  liveTextStore.setAll(ended);
}

function noteFinishedBlock(sessionId: string, messageId: string | null | undefined) {
  if (!messageId) return;
  const blocks = finishedBlocks.get(sessionId);
  if (blocks) blocks.add(messageId);
  else finishedBlocks.set(sessionId, new Set([messageId]));
}

function endsLiveText(event: SessionEvent, live: LiveText): boolean {
  if (event.type === "text") return event.payload.message_id === live.messageId;
  return stopsWriting(event);
}

export function forgetLiveText(sessionIds: readonly string[]): void {
  for (const id of sessionIds) finishedBlocks.delete(id);
  liveTextStore.setAll(sessionIds.map((id) => [id, undefined] as const));
}

export function resetLiveText(): void {
  finishedBlocks.clear();
  liveTextStore.clear();
}

export const getLiveText = liveTextStore.get;
export const subscribeLiveText = liveTextStore.subscribeTo;

/** What the session is writing now; null reads nothing. */
export function useLiveTextEntry(sessionId: string | null): LiveText | null {
  return useKeyedStore(liveTextStore, sessionId) ?? null;
}

/** The block that the session is writing, once there is something to see of it; its growing text draws nothing anew. */
export function useLiveMessageId(sessionId: string | null): string | null {
  return useKeyedSelector(liveTextStore, sessionId, visibleMessageId);
}

const visibleMessageId = (live: LiveText | undefined): string | null =>
  live && /\S/.test(live.text) ? live.messageId : null;
