import type { NeedsThreadAction } from "@mivo/shared/runtime/protocol/tools/needs-you";
import { turnKey } from "../../coworkers/open-proposals";
import type { NeedsYouApproval } from "../approvals-of-chats";
import type { TodoRow } from "../todos";
import type { Waiting } from "../waiting";

// All that waits for the person, by the thread or chat that it comes from.

export type BulkAction = NeedsThreadAction["action"];
export type BulkItem = NeedsThreadAction["items"][number];

export interface InboxRow {
  /** Tells it from all others on the screen. */
  readonly key: string;
  readonly kind: "permission" | "question" | "todo" | "suggestion" | "unfinished" | "late";
  /** When it came up, in milliseconds; null where the row itself finds out. */
  readonly at: number | null;
  readonly subject: Waiting;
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
interface GroupThread {
  readonly id: string;
  readonly title: string;
  readonly lead: string | undefined;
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
    subject: approval,
    bulk: isPlainRequest(approval) ? { action: "approve_requests", item } : null,
  };
}

function todoRow(todo: TodoRow): InboxRow {
  const { id, task, generation: if_version } = todo;
  return {
    key: `todo:${id}`,
    kind: "todo",
    at: Date.parse(task.created_at),
    subject: todo,
    bulk: if_version
      ? { action: "dismiss_todos", item: { id, session_id: task.session_id, if_version } }
      : null,
  };
}

function rowOf(subject: Waiting): InboxRow {
  const alone = { subject, bulk: null } as const;
  switch (subject.type) {
    case "request":
    case "removal":
      return approvalRow(subject);
    case "todo":
      return todoRow(subject);
    case "proposal":
      return { ...alone, key: `proposal:${turnKey(subject.group)}`, kind: "suggestion", at: null };
    case "limits":
      return { ...alone, key: `limits:${subject.chatId}`, kind: "suggestion", at: null };
    case "note":
      return {
        ...alone,
        key: `note:${subject.id}`,
        kind: "suggestion",
        at: Date.parse(subject.suggestion.at),
      };
    case "unfinished":
      return { ...alone, key: `unfinished:${subject.chatId}`, kind: "unfinished", at: subject.at };
    case "late":
      return { ...alone, key: `late:${subject.taskId}:${subject.projectId}`, kind: "late", at: subject.at };
  }
}

/** The groups in the order in which their first thing came up, those of limits last. */
export function inboxGroups(
  waiting: readonly Waiting[],
  threadOf: (chatId: string) => GroupThread | undefined,
): readonly InboxGroup[] {
  const chats = new Map<string, Omit<InboxGroup, "rows"> & { readonly rows: InboxRow[] }>();
  const limits: typeof chats = new Map();
  const add = (groups: typeof chats, head: Omit<InboxGroup, "rows">, row: InboxRow) => {
    const known = groups.get(head.id);
    if (known) known.rows.push(row);
    else groups.set(head.id, { ...head, rows: [row] });
  };
  for (const subject of waiting) {
    const { project, agent, chat, chatId } = subject;
    const row = rowOf(subject);
    if (subject.type === "removal")
      add(limits, { id: `removals:${subject.removalProjectId}`, chat: "", project, agent: null }, row);
    else if (chatId === null) add(chats, { id: `${project}:${agent}`, chat, project, agent }, row);
    else {
      const thread = threadOf(chatId);
      const { id = chatId, title = chat, lead = agent } = thread ?? {};
      add(chats, { id, chat: title, project, agent: lead }, row);
    }
  }
  return [...chats.values(), ...limits.values()];
}

/** What of the group the action can settle. */
export const rowsFor = ({ rows }: InboxGroup, action: BulkAction): readonly InboxRow[] =>
  rows.filter(({ bulk }) => bulk?.action === action);
