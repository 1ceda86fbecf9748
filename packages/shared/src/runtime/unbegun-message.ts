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

/**
 * The only message of a session, where it was stopped or failed before anything came of it: it can be carried out after
 * all, in its own place and under its own key. `events`: the log from its beginning.
 */
export function unbegunMessage(events: Iterable<SessionEvent>): EventOf<"user_message"> | null {
  let message: EventOf<"user_message"> | null = null;
  let hasFailed = false;
  for (const event of events) {
    if (event.type === "done" || isWork(event) || (message && event.type === "user_message")) return null;
    if (event.type === "user_message") message = event;
    if (FAILURES.has(event.type)) hasFailed = true;
  }
  return hasFailed ? message : null;
}
