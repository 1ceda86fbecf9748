import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isAtWork, type UnfinishedWork, unfinishedWork } from "@mivo/shared/runtime/session-work";
import type { PermissionRecord } from "../chat/transcript/model/model";
import type { EventLog } from "../stores/event-log";
import { digestOf, helpersWithin } from "./session-digest";

/** What the board tells of a session: it changes only with something that a person can see. */
export interface SessionFacts {
  readonly state: SessionState;
  /** When a turn was last done or interrupted. */
  readonly endedAt: number;
  /** What the person has to answer, the first in front. */
  readonly requests: readonly OpenRequest[];
  readonly unfinished: UnfinishedWork | null;
  /** The helpers that work inside the session. */
  readonly subagents: readonly { readonly callId: string; readonly task: string | null }[];
  readonly firstText: string | null;
}

export interface OpenRequest {
  readonly permission: PermissionRecord;
  /** A limit has the coworker ask first. */
  readonly askFirst: boolean;
}

/** Reads what a session asks; `open-requests.ts` makes one. */
export type RequestReader = (
  sessionId: string,
  status: SessionStatus | undefined,
  events: EventLog,
) => readonly OpenRequest[];

interface SessionSource {
  readonly statusOf: (sessionId: string) => SessionStatus | undefined;
  readonly logOf: (sessionId: string) => EventLog;
  readonly requestsOf: RequestReader;
}

const NOTHING: readonly never[] = [];

/** Reads facts again and again. */
export const createFactsReader =
  ({ statusOf, logOf, requestsOf }: SessionSource) =>
  (sessionId: string): SessionFacts | undefined => {
    const status = statusOf(sessionId);
    const events = logOf(sessionId);
    const requests = requestsOf(sessionId, status, events);
    if (!status) return undefined;
    const digest = digestOf(sessionId, events);
    const hasWork = isAtWork(status.state);
    return {
      state: status.state,
      endedAt: digest.endedAt ?? 0,
      requests,
      unfinished: unfinishedWork(status),
      subagents: hasWork
        ? helpersWithin(digest, status.harness).map(([callId, { task }]) => ({ callId, task }))
        : NOTHING,
      firstText: hasWork ? digest.firstText : null,
    };
  };
