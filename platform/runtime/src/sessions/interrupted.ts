import type { NormalisedEvent } from "@mivo/shared/runtime/protocol/events";
import { cancelledPermission, type Record } from "./asks";
import type { SessionStore } from "./store";

const cancelledQuestion = (request_id: string): NormalisedEvent => ({
  type: "question_resolved",
  payload: { request_id, state: "cancelled", answers: null },
});

/** Ends the turn that an earlier daemon left under way, with all that it asked the person. */
export function failInterrupted(id: string, store: SessionStore, record: Record, now: () => number): void {
  const permissions = store.openPermissions(id);
  const questions = store.openQuestions(id);
  const text = store.unfinishedReply(id);
  const events: readonly NormalisedEvent[] = [
    ...(text === null ? [] : [{ type: "text", payload: { text } } as const]),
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
