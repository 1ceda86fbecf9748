import type { MemorySuggestion } from "@mivo/shared/records/memory-suggestion";
import type { UnfinishedWork } from "@mivo/shared/runtime/session-work";
import type { ProposalGroup } from "../coworkers/open-proposals";
import { approvalCount, type NeedsYouApproval } from "./approvals-of-chats";
import type { TodoRow } from "./todos";

/** Whose it is and where, as lists name it. */
interface WaitingPlace {
  /** Null where it belongs to no chat. */
  readonly chatId: string | null;
  /** The coworker's name. */
  readonly agent: string;
  /** The name of the project, or of the folder of a chat outside projects. */
  readonly project: string;
  /** The chat's title. */
  readonly chat: string;
}

interface OfChat extends WaitingPlace {
  readonly chatId: string;
}

/** What a coworker would set up. */
export interface ProposalRow extends OfChat {
  readonly type: "proposal";
  readonly group: ProposalGroup;
}

/** Other limits that a coworker proposes. */
export interface ProposedLimits extends OfChat {
  readonly type: "limits";
}

/** What the person asked for, and a coworker has not done. */
export interface UnfinishedChat extends OfChat, UnfinishedWork {
  readonly type: "unfinished";
}

/** Something for a project's memory. */
export interface SuggestedNote extends WaitingPlace {
  readonly type: "note";
  readonly id: string;
  readonly suggestion: MemorySuggestion;
}

/** A trained task that could not begin on time. */
export interface LateTask extends WaitingPlace {
  readonly type: "late";
  readonly taskId: string;
  readonly coworkerId: string;
  /** Null for a run outside projects. */
  readonly projectId: string | null;
  readonly task: string;
  readonly at: number;
}

/**
 * Everything that has an open answer of the person. The list of what waits, the numbers beside it and the chats' states
 * come from this, and whoever shows it goes through all kinds.
 */
export type Waiting =
  NeedsYouApproval | TodoRow | ProposalRow | ProposedLimits | UnfinishedChat | SuggestedNote | LateTask;

export const isApproval = (waiting: Waiting): waiting is NeedsYouApproval =>
  waiting.type === "request" || waiting.type === "removal";

/** How much waits for the person. */
export const waitingCount = (waiting: readonly Waiting[]): number =>
  approvalCount(waiting.filter(isApproval)) + waiting.filter((each) => !isApproval(each)).length;
