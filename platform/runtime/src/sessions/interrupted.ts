import { randomUUID } from "node:crypto";
import type { EventOf, NormalisedEvent } from "@mivo/shared/runtime/protocol/events";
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

/** A message that stands in the log already, on its way once more. */
export function outgoingAgain({ payload }: EventOf<"user_message">): Outgoing {
  const { key = randomUUID(), text, person_text: personText = null, attachments } = payload;
  return { key, text, personText, author: authorOf(payload), isFirst: false, attachments: attachments ?? [] };
}
