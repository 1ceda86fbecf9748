import { randomUUID } from "node:crypto";
import { isWork } from "@mivo/shared/runtime/limit-resume";
import type { NormalisedEvent, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { authorOf } from "@mivo/shared/runtime/protocol/message-author";
import { cancelledPermission } from "./asks";
import type { Outgoing } from "./outbox";
import type { Record } from "./session-log";
import type { SessionStore } from "./store";
import type { UnfinishedText } from "./text-writer";

const cancelledQuestion = (request_id: string): NormalisedEvent => ({
  type: "question_resolved",
  payload: { request_id, state: "cancelled", answers: null },
});

/** Ends the turn that an earlier daemon left under way, with what it had shown and all that it asked the person. */
export function failInterrupted(
  id: string,
  texts: readonly UnfinishedText[],
  {
    store,
    record,
    now,
  }: { readonly store: SessionStore; readonly record: Record; readonly now: () => number },
): void {
  const permissions = store.openPermissions(id);
  const questions = store.openQuestions(id);
  const events: readonly NormalisedEvent[] = [
    ...texts
      .filter(({ message_id }) => !store.hasText(id, message_id))
      .map((payload) => ({ type: "text", payload }) as const),
    ...permissions.map(cancelledPermission),
    ...questions.map(cancelledQuestion),
    { type: "error", payload: { message: "daemon restarted", code: null, retryable: true } },
  ];
  record(events, () => {
    for (const request_id of permissions) store.decidePermission(request_id, "expired");
    for (const request_id of questions) store.settleQuestion(request_id, "cancelled", null);
    store.change(id, { state: "failed", ended_at: now() });
    store.stopHeld(id);
  });
}

/** The only message of a session, where it was stopped before anything came of it. */
export function unbegunMessage(events: readonly SessionEvent[]): Outgoing | null {
  const [message, ...others] = events.filter((event) => event.type === "user_message");
  const wasStopped = events.some(({ type }) => type === "interrupted");
  const hasBegun = events.some((event) => event.type === "done" || isWork(event));
  if (!message || others.length > 0 || !wasStopped || hasBegun) return null;
  const { key = randomUUID(), text, person_text: personText = null, attachments } = message.payload;
  const author = authorOf(message.payload);
  return { key, text, personText, author, isFirst: false, attachments: attachments ?? [] };
}
