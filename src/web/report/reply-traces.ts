import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { onAppDataReset } from "../stores/lifecycle";
import { onTextDeltas } from "../stores/live-text";
import { onNewSessionEvents } from "../stores/session-events";
import { findSession, onSessionsGone, subscribeSessionList } from "../stores/sessions";
import { type EndTrace, startCriticalTrace } from "../telemetry/traces";

// How long a person waits for the first word of an answer.

interface ReplyTrace {
  /** The message's key, by which the session's log tells that it was taken up. */
  readonly key: string | undefined;
  isActive: boolean;
  readonly end: EndTrace;
}

const TRACES_A_SESSION = 16;

/** By session, oldest first. */
const replies = new Map<string, ReplyTrace[]>();
/** Sessions with traces that the Runtime has listed. */
const listed = new Set<string>();

/** Measures until the reply to this message begins; the returned function ends it otherwise. */
export function startReplyTrace(sessionId: string, key?: string): EndTrace {
  const open = replies.get(sessionId) ?? [];
  if (open.length >= TRACES_A_SESSION) open[0]?.end("cancelled");
  const endTrace = startCriticalTrace("desktop.message.reply");
  const trace: ReplyTrace = {
    key,
    isActive: key === undefined,
    end(stage) {
      endTrace(stage);
      const others = replies.get(sessionId)?.filter((other) => other !== trace) ?? [];
      if (others.length > 0) replies.set(sessionId, others);
      else forget(sessionId);
    },
  };
  replies.set(sessionId, [...(replies.get(sessionId) ?? []), trace]);
  return trace.end;
}

function forget(sessionId: string) {
  replies.delete(sessionId);
  listed.delete(sessionId);
}

/** Moves the traces on with what the session did. */
export function endReplyTraces(sessionId: string, events: readonly SessionEvent[]): void {
  for (const event of events) {
    const open = replies.get(sessionId);
    if (!open) return;
    switch (event.type) {
      case "user_message":
        for (const trace of open) if (trace.key === event.payload.key) trace.isActive = true;
        break;
      case "text":
        endActiveReplyTrace(sessionId);
        break;
      case "done":
        for (const trace of open) if (trace.isActive) trace.end("cancelled");
        break;
      case "error":
      case "interrupted":
        for (const trace of open) trace.end(event.type === "error" ? "error" : "cancelled");
        break;
    }
  }
}

export const endActiveReplyTrace = (sessionId: string): void =>
  replies
    .get(sessionId)
    ?.find(({ isActive }) => isActive)
    ?.end();

/** Without a session, gives up those of all. */
export function cancelReplyTraces(sessionId?: string): void {
  const sessions = sessionId === undefined ? [...replies.keys()] : [sessionId];
  for (const id of sessions) for (const trace of replies.get(id) ?? []) trace.end("cancelled");
}

/** Follows the sessions for as long as the page lives. */
export function followReplies(): void {
  onNewSessionEvents((added, source) => {
    if (source === "runtime") for (const id of replies.keys()) endReplyTraces(id, added.get(id) ?? []);
  });
  onTextDeltas((sessionIds) => {
    for (const id of replies.keys()) if (sessionIds.has(id)) endActiveReplyTrace(id);
  });
  onSessionsGone((sessionIds) => sessionIds.forEach(cancelReplyTraces));
  // A session whose first message is on its way is not in the list yet.
  subscribeSessionList(() => {
    for (const id of replies.keys()) {
      if (findSession(id)) listed.add(id);
      else if (listed.has(id)) cancelReplyTraces(id);
    }
  });
  onAppDataReset(() => cancelReplyTraces());
}
