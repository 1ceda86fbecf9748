import type { EventOf, SessionEvent } from "./protocol/events";

const WORK: ReadonlySet<SessionEvent["type"]> = new Set([
  "text",
  "tool_call",
  "tool_result",
  "tool_refused",
  "permission_request",
  "question",
  "file_change",
  "workspace_result",
]);

export const isWork = ({ type }: SessionEvent): boolean => WORK.has(type);

const FAILURES: ReadonlySet<SessionEvent["type"]> = new Set([
  "error",
  "interrupted",
  "login_required",
  "rate_limited",
]);

const mayHaveArrived = ({ type, payload }: SessionEvent): boolean =>
  type === "error" && payload.code === "delivery_uncertain";

/**
 * The last message of a session, where it was stopped or failed before anything came of it: it can be carried out after
 * all, in its own place and under its own key. `events`: the end of the log.
 */
export function unbegunMessage(events: Iterable<SessionEvent>): EventOf<"user_message"> | null {
  let message: EventOf<"user_message"> | null = null;
  let hasFailed = false;
  /** Another one came while it was on its way, and only one can be carried out again. */
  let isOneOfSeveral = false;
  for (const event of events) {
    if (event.type === "done" || isWork(event) || mayHaveArrived(event)) message = null;
    if (event.type === "user_message") {
      isOneOfSeveral = message !== null && !hasFailed;
      message = event;
      hasFailed = false;
    }
    if (FAILURES.has(event.type)) hasFailed = true;
  }
  return hasFailed && !isOneOfSeveral ? message : null;
}
