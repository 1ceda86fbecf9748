import type { ReadMessage } from "@mivo/shared/runtime/protocol/session";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";
import { onAppDataReset } from "./lifecycle";
import { getSessionEvents } from "./session-events";

/** The messages that sessions sent one another, by message id. */
type Messages = ReadonlyMap<string, ReadMessage>;

const pendingInteractionsStore = createExternalStore<Messages>(new Map());

export function resetPendingInteractions(): void {
  pendingInteractionsStore.set(new Map());
}
onAppDataReset(resetPendingInteractions);

export function addPendingInteractions(messages: readonly ReadMessage[]): void {
  if (messages.length === 0) return;
  const added = messages.map((message) => [message.message_id, message] as const);
  pendingInteractionsStore.set(new Map([...pendingInteractionsStore.getSnapshot(), ...added]));
}

export const hasPendingInteraction = (messageId: string): boolean =>
  pendingInteractionsStore.getSnapshot().has(messageId);

export function usePendingInteractions(): Messages {
  return useStore(pendingInteractionsStore);
}

/** Forgets the messages to, from and within sessions whose events are still held. */
export function forgetSessionMessages(sessionIds: readonly string[]): void {
  const gone = new Set(sessionIds);
  const mentioned = new Set<string>();
  for (const id of sessionIds)
    for (const event of getSessionEvents(id))
      if (event.type === "message") mentioned.add(event.payload.message_id);
  const messages = pendingInteractionsStore.getSnapshot();
  const kept = [...messages].filter(
    ([id, { from, to }]) => !mentioned.has(id) && !gone.has(to) && (from === null || !gone.has(from)),
  );
  if (kept.length < messages.size) pendingInteractionsStore.set(new Map(kept));
}
