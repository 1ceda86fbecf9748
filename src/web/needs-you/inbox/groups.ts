import type { NeedsThreadAction } from "@mivo/shared/runtime/protocol/tools/needs-you";
import { folderLabel } from "../../coworkers/folder-label";
import { turnKey } from "../../coworkers/open-proposals";
import { shownChatTitle } from "../../stores/chat-title";
import type { NeedsYouApproval } from "../approvals-of-chats";
import type { ProposalRow } from "../build-board";
import type { TodoRow } from "../todos";

// All that waits for the person, by the thread or chat that it comes from.

export type InboxSubject =
  | { readonly type: "approval"; readonly approval: NeedsYouApproval }
  | { readonly type: "todo"; readonly todo: TodoRow }
  | { readonly type: "proposal"; readonly proposal: ProposalRow; readonly agent: string };

export type BulkAction = NeedsThreadAction["action"];
export type BulkItem = NeedsThreadAction["items"][number];

export interface InboxRow {
  /** Tells it from all others on the screen. */
  readonly key: string;
  readonly kind: "permission" | "question" | "todo" | "suggestion";
  /** When it came up, in milliseconds; null where the row itself finds out. */
  readonly at: number | null;
  readonly subject: InboxSubject;
  /** How it is settled together with others; null for what wants an answer of its own. */
  readonly bulk: { readonly action: BulkAction; readonly item: BulkItem } | null;
}

export interface InboxGroup {
  /** The thread; where there is none, the chat, or the session that works outside chats. */
  readonly id: string;
  /** The title of the thread or chat; empty for a project's limits. */
  readonly chat: string;
  readonly project: string;
  /** Who leads there; null for a project's limits. */
  readonly agent: string | null;
  readonly rows: readonly InboxRow[];
}

/** The thread of a chat, as a group is headed by it. */
export interface GroupThread {
  readonly id: string;
  readonly title: string;
  readonly lead: string | undefined;
}

export interface InboxInputs {
  readonly approvals: readonly NeedsYouApproval[];
  readonly todos: readonly TodoRow[];
  readonly proposals: readonly ProposalRow[];
  readonly threadOf: (chatId: string) => GroupThread | undefined;
  readonly coworkerName: (id: string) => string | undefined;
  readonly projectName: (id: string) => string | undefined;
}

export const approvalKey = ({ sessionId, requestId }: NeedsYouApproval): string =>
  `${sessionId}:${requestId}`;

/** Whether a yes is all that the request waits for. */
function isPlainRequest(approval: NeedsYouApproval): boolean {
  return approval.type === "request" && !approval.question && approval.folderConfirmation === undefined;
}

function approvalRow(approval: NeedsYouApproval): InboxRow {
  const { sessionId: session_id, requestId: request_id, at } = approval;
  const item = { id: request_id, session_id, request_id };
  return {
    key: approvalKey(approval),
    kind: approval.type === "request" && approval.question ? "question" : "permission",
    at,
    subject: { type: "approval", approval },
    bulk: isPlainRequest(approval) ? { action: "approve_requests", item } : null,
  };
}

function todoRow(todo: TodoRow): InboxRow {
  const { id, task, generation: if_version } = todo;
  return {
    key: `todo:${id}`,
    kind: "todo",
    at: Date.parse(task.created_at),
    subject: { type: "todo", todo },
    bulk: if_version
      ? { action: "dismiss_todos", item: { id, session_id: task.session_id, if_version } }
      : null,
  };
}

const proposalRow = (proposal: ProposalRow, agent: string): InboxRow => ({
  key: `proposal:${turnKey(proposal.group)}`,
  kind: "suggestion",
  at: null,
  subject: { type: "proposal", proposal, agent },
  bulk: null,
});

/** The groups in the order in which their first thing came up, those of limits last. */
export function inboxGroups(inputs: InboxInputs): readonly InboxGroup[] {
  const { approvals, todos, proposals, threadOf, coworkerName, projectName } = inputs;
  const chats = new Map<string, Omit<InboxGroup, "rows"> & { readonly rows: InboxRow[] }>();
  const limits: typeof chats = new Map();
  const add = (groups: typeof chats, head: Omit<InboxGroup, "rows">, row: InboxRow) => {
    const known = groups.get(head.id);
    if (known) known.rows.push(row);
    else groups.set(head.id, { ...head, rows: [row] });
  };
  const addToChat = (head: Omit<InboxGroup, "rows">, row: InboxRow) => {
    const thread = threadOf(head.id);
    const { id = head.id, title: chat = head.chat, lead: agent = head.agent } = thread ?? {};
    add(chats, { id, chat, project: head.project, agent }, row);
  };

  for (const approval of approvals) {
    const { project, agent, chat } = approval;
    const row = approvalRow(approval);
    if (approval.type === "removal")
      add(limits, { id: `removals:${approval.removalProjectId}`, chat: "", project, agent: null }, row);
    else addToChat({ id: approval.chatId, chat, project, agent }, row);
  }
  for (const todo of todos) {
    const { chatId: id, chat, project, agent } = todo;
    addToChat({ id, chat, project, agent }, todoRow(todo));
  }
  for (const proposal of proposals) {
    const { chatId: id, chat } = proposal;
    const agent = coworkerName(chat.coworker_id) ?? "";
    const ownFolder = chat.folder === undefined ? undefined : folderLabel(chat.folder);
    const project = (chat.project_id === null ? ownFolder : projectName(chat.project_id)) ?? "";
    addToChat({ id, chat: shownChatTitle(chat.title), project, agent }, proposalRow(proposal, agent));
  }
  return [...chats.values(), ...limits.values()];
}

/** What of the group the action can settle. */
export const rowsFor = ({ rows }: InboxGroup, action: BulkAction): readonly InboxRow[] =>
  rows.filter(({ bulk }) => bulk?.action === action);
