import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { PermissionRecord } from "../chat/transcript/model/model";
import type { LimitRemovalApproval } from "../limits/removal-approvals";
import { HELPER_REQUEST_GRACE_MS, showHelperRequest } from "./notification-rules";
import type { OpenRequest, SessionFacts } from "./session-facts";

/** Something that waits for the person's yes, no or answer. */
export type NeedsYouApproval = RequestApproval | LimitRemovalApproval;

/** What a session asks: the request itself, and whose it is. */
export interface RequestApproval extends PermissionRecord {
  readonly type: "request";
  readonly sessionId: string;
  /** The chat for which the session works; of a helper beside the chats, its session. */
  readonly chatId: string;
  /** The coworker's name. */
  readonly agent: string;
  /** The name of the project, or of the folder of a chat outside projects. */
  readonly project: string;
  /** The chat's title. */
  readonly chat: string;
  /** A trained task's schedule started the chat. */
  readonly scheduled: boolean;
  /** It wants an answer, not a yes. */
  readonly question: boolean;
  readonly questionTitle: string | null;
  /** A limit has the coworker ask first. */
  readonly askFirst: boolean;
}

/** Whom a session works for, as its requests name them. */
export interface RequestOwner
  extends Pick<RequestApproval, "chatId" | "agent" | "project" | "chat" | "scheduled"> {
  /** The session in which the chat itself goes on. */
  readonly activeSessionId: string;
}

/** A session that waits for the person. */
export interface WaitingSession {
  readonly sessionId: string;
  readonly requests: readonly OpenRequest[];
  readonly owner: RequestOwner;
}

interface ApprovalInput {
  readonly waiting: readonly WaitingSession[];
  readonly factsOf: (sessionId: string) => Pick<SessionFacts, "state" | "endedAt"> | undefined;
  /** Of a session that is only listed. */
  readonly listedState: (sessionId: string) => SessionState | undefined;
  readonly now: number;
}

interface ApprovalsOfChats {
  /** The oldest first. */
  readonly approvals: readonly RequestApproval[];
  /** When the next request of a helper has waited long enough for the person to be asked; null without one. */
  readonly nextDue: number | null;
}

export function approvalsOfChats({ waiting, factsOf, listedState, now }: ApprovalInput): ApprovalsOfChats {
  const approvals: RequestApproval[] = [];
  const heldBack: number[] = [];
  for (const { sessionId, requests, owner } of waiting) {
    const { activeSessionId, ...names } = owner;
    const lead = factsOf(activeSessionId);
    for (const { permission, askFirst } of requests) {
      const { native, questions, tool, at } = permission;
      const isHelper = sessionId !== activeSessionId;
      const request = {
        isQuestion: native !== undefined,
        // A coworker of whom nobody knows won't answer its helper.
        leadState: lead?.state ?? listedState(activeSessionId) ?? "dead",
        leadEndedSince: (lead?.endedAt ?? 0) >= at,
        askedAt: at,
      };
      if (isHelper && !showHelperRequest(request, now)) {
        heldBack.push(at + HELPER_REQUEST_GRACE_MS);
        continue;
      }
      approvals.push({
        ...permission,
        ...names,
        type: "request",
        sessionId,
        helper: isHelper || permission.helper,
        question: native !== undefined || tool === "AskUserQuestion",
        questionTitle: native?.request.questions[0]?.text ?? questions?.[0]?.question ?? null,
        askFirst,
      });
    }
  }
  return {
    approvals: approvals.toSorted(byTime),
    nextDue: heldBack.length > 0 ? Math.min(...heldBack) : null,
  };
}

export const byTime = (a: NeedsYouApproval, b: NeedsYouApproval): number =>
  a.at - b.at || (a.sessionId < b.sessionId ? -1 : Number(a.sessionId > b.sessionId));

/** How much waits for the person. */
export const approvalCount = (approvals: readonly Pick<NeedsYouApproval, "waiting">[]): number =>
  approvals.reduce((sum, { waiting }) => sum + 1 + waiting, 0);

/** The same by chat. What a coworker asks while it learns from a chat counts there. */
export function pendingByChat(
  approvals: readonly Pick<NeedsYouApproval, "chatId" | "sessionId" | "waiting">[],
  helpers: ReadonlyMap<string, { readonly chatId: string | null }>,
): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const { chatId, sessionId, waiting } of approvals) {
    const id = chatId ?? sessionId;
    const key = helpers.get(id)?.chatId ?? id;
    counts.set(key, (counts.get(key) ?? 0) + 1 + waiting);
  }
  return counts;
}
