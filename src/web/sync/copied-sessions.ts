import { messageSeqMap } from "@mivo/shared/runtime/calling/history-provenance";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { SessionEventSchema } from "@mivo/shared/runtime/protocol/events";
import { type ReadMessage, ReadMessageSchema } from "@mivo/shared/runtime/protocol/session";
import { z } from "zod";
import { bridgeOf } from "../device/bridge";
import { useStoreSelector } from "../hooks/use-store";
import { createKeyedStore } from "../stores/keyed-store";
import { onAppDataReset } from "../stores/lifecycle";
import { findChat } from "../stores/records";
import { appendEventBatch } from "../stores/session-events";
import { setHistoryLoadState, setHistorySourceFromCopy } from "../stores/session-history";
import { addPendingInteractions } from "../stores/session-messages";

// The events and messages that this computer keeps of sessions. Where it keeps none, every answer is empty.

type CopyRequest =
  | { readonly op: "events"; readonly sessionId: string }
  | { readonly op: "putEvents"; readonly sessionId: string; readonly events: readonly SessionEvent[] }
  | { readonly op: "message"; readonly id: string }
  | { readonly op: "putMessages"; readonly messages: readonly ReadMessage[] }
  | { readonly op: "opened"; readonly ids: readonly string[] };

async function askCopy(request: CopyRequest): Promise<unknown> {
  try {
    return await bridgeOf()?.localCopy?.(request);
  } catch {
    // The copy only saves time: whoever asks reads from the Runtime instead.
    return undefined;
  }
}

const CopiedEventsSchema = z.array(SessionEventSchema).catch([]);

export const copiedSessionEvents = async (sessionId: string): Promise<readonly SessionEvent[]> =>
  CopiedEventsSchema.parse(await askCopy({ op: "events", sessionId }));

export function keepCopiedEvents(sessionId: string, events: readonly SessionEvent[]): void {
  void askCopy({ op: "putEvents", sessionId, events });
}

export const readSavedMessage = async (id: string): Promise<ReadMessage | null> =>
  ReadMessageSchema.safeParse(await askCopy({ op: "message", id })).data ?? null;

export function keepCopiedMessages(messages: readonly ReadMessage[]): void {
  void askCopy({ op: "putMessages", messages });
}

/** The copy keeps longest what the person opened last. */
export function markSessionsOpened(sessionIds: readonly string[]): void {
  void askCopy({ op: "opened", ids: sessionIds });
}

export const sessionsOfChat = (id: string): readonly string[] => {
  const chat = findChat(id);
  return chat?.id === id ? chat.value.session_ids : [id];
};

/** Whether the copy held events of each session that was looked up in it. */
const copiedSessionsStore = createKeyedStore<boolean>();
onAppDataReset(copiedSessionsStore.clear);

export const forgetCopiedSessions = copiedSessionsStore.clear;

/** Undefined for a session that was not looked up. */
export const hasCopiedEvents = copiedSessionsStore.get;

/** Shows what the copy holds of the sessions, while the Runtime cannot be asked. */
export async function paintCopiedSessions(
  sessionIds: readonly string[],
  isCurrent: () => boolean,
): Promise<void> {
  for (const id of sessionIds) setHistoryLoadState(id, "loading");
  const read = await Promise.all(
    sessionIds.map(async (id) => [id, sinceLastGap(await copiedSessionEvents(id))] as const),
  );
  if (!isCurrent()) return;
  appendEventBatch(new Map(read), "copy");
  for (const id of sessionIds) setHistoryLoadState(id, null);
  copiedSessionsStore.setAll(read.map(([id, events]) => [id, events.length > 0] as const));

  const messageIds = read.flatMap(([, events]) => [...messageSeqMap(events).keys()]);
  const messages = await Promise.all(messageIds.map(readSavedMessage));
  if (!isCurrent()) return;
  addPendingInteractions(messages.filter((message) => message !== null));
  for (const [id, events] of read) {
    const last = events.at(-1);
    if (last) setHistorySourceFromCopy(id, last.seq);
  }
}

/** What lies before a gap may not belong to what follows it. */
function sinceLastGap(events: readonly SessionEvent[]): readonly SessionEvent[] {
  const start = events.findLastIndex(({ seq }, index) => seq !== (events[index - 1]?.seq ?? 0) + 1);
  return events.slice(Math.max(start, 0));
}

/** True when the copy was asked for all these sessions and held nothing of them. */
export function useNoSavedEvents(sessionIds: readonly string[]): boolean {
  return useStoreSelector(
    copiedSessionsStore,
    (held) => sessionIds.length > 0 && sessionIds.every((id) => held.get(id) === false),
  );
}
