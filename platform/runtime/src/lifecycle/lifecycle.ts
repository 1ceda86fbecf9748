import { rm } from "node:fs/promises";
import { join } from "node:path";
import { type Chat, ChatSchema } from "@mivo/shared/records/chat";
import { chatDraftKey } from "@mivo/shared/records/draft";
import { SkillNameSchema } from "@mivo/shared/records/trained-task";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import type { LifecycleReply, LifecycleRequest } from "@mivo/shared/runtime/protocol/tools/lifecycle";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import type { JsonValue } from "@mivo/shared/values/json";
import type { RuntimeContext } from "../context";
import { chatFolders, coworkerFolder } from "../folders/own-folders";
import { moveToTrash } from "../folders/trash";
import type { Records, StoredRecord } from "../records/records";
import { removeSessions, withHelpers } from "../sessions/remove-sessions";

// What becomes of a chat, a project, a task or a coworker when the person archives or removes it. First all work in it
// stops, then its files go, and in the end its records: whatever fails on the way can be tried again.

type Fields = Readonly<Record<string, JsonValue | undefined>>;
type Row = Omit<StoredRecord, "value"> & { readonly value: Fields };
type Test = (value: Fields, id: string) => boolean;

interface Plan {
  /** Whose work has to stop. */
  readonly chats: readonly ChatRow[];
  /** What waits for the person's answer comes first. */
  readonly isBlockedByRequests?: boolean;
  /** The to-dos that came up in them are no more. */
  readonly dismissesTodos?: boolean;
  /** What was said in them goes, too. */
  readonly forgetsChats?: boolean;
  readonly removeFiles?: () => Promise<void>;
  /** Changes the records, all or none. */
  readonly write: () => void;
}
type Subject = Pick<LifecycleRequest, "action" | "id">;
interface ChatRow {
  readonly id: string;
  readonly chat: Chat;
}

const PAGE = 500;

export async function changeLifecycle(
  context: RuntimeContext,
  request: LifecycleRequest,
): Promise<LifecycleReply> {
  const plan = PLANS[request.target](context, request);
  // It is gone already, perhaps by an earlier try.
  if (!plan) return { state: "done", dismissed: 0 };
  const open = openSessions(context, plan.chats);
  const working = open.filter(isWorking);
  const asking = working.find(({ status }) => status.pending_permission || status.pending_question);
  if (plan.isBlockedByRequests && asking) return { state: "blocked", chat_id: asking.chatId };
  // A chat keeps waiting for a move that has failed, until the person says how it goes on.
  const moves = plan.chats.flatMap(({ chat }) => chat.pending_continuation ?? []);
  const isMoving = moves.some((move) => context.continuations.isUnderWay(move));
  if (!request.confirmed && (working.length > 0 || isMoving)) return { state: "confirm" };
  try {
    for (const move of moves) context.continuations.giveUp(move);
    const own = plan.chats.flatMap(({ chat }) => chat.session_ids);
    const forgotten = () => (plan.forgetsChats ? withHelpers(context.database, own) : []);
    // What is removed must not be written to any more, either.
    const stopped = (request.action === "remove" ? open : working).map(({ status }) => status.session_id);
    await Promise.all(
      [...new Set([...stopped, ...forgotten()])].map((id) => context.sessions.cancel(id, true)),
    );
    if (openSessions(context, plan.chats).some(isWorking)) return { state: "partial" };
    await plan.removeFiles?.();
    const sessions = new Set(own);
    const writeAll = context.database.transaction(() => {
      plan.write();
      if (plan.forgetsChats) {
        for (const { id } of plan.chats) context.records.remove("drafts", chatDraftKey(id));
        removeSessions(context.database, forgotten());
      }
      if (!plan.dismissesTodos) return 0;
      return recordsBy(context.records).remove("user_tasks", (todo) => sessions.has(String(todo.session_id)));
    });
    const dismissed = writeAll.immediate();
    if (plan.forgetsChats) await cleanUp(context);
    return { state: "done", dismissed };
  } catch (error) {
    context.log("warn", "A change of the person's records came only part of the way", {
      ...request,
      error: String(error),
    });
    return { state: "partial" };
  }
}

/** Takes what was removed out of the files as well. */
async function cleanUp({ database, attachments }: RuntimeContext): Promise<void> {
  database.pragma("wal_checkpoint(TRUNCATE)");
  await attachments.clean();
}

interface OpenSession {
  readonly chatId: string;
  readonly status: SessionStatus;
}
const isWorking = ({ status }: OpenSession): boolean => isAtWork(status.state);

/** The open sessions of these chats, and of the helpers that work for them. */
function openSessions({ sessions }: RuntimeContext, chats: readonly ChatRow[]): readonly OpenSession[] {
  const chatOf = new Map(chats.flatMap(({ id, chat }) => chat.session_ids.map((session) => [session, id])));
  const open = sessions.statuses();
  const parents = new Map(open.map((status) => [status.session_id, status.parent_session_id]));
  const ownerOf = (session: string): string | undefined => {
    for (let id: string | null | undefined = session; id; id = parents.get(id)) {
      const chat = chatOf.get(id);
      if (chat !== undefined) return chat;
    }
    return undefined;
  };
  return open.flatMap((status) => {
    const chatId = ownerOf(status.session_id);
    return chatId === undefined ? [] : [{ chatId, status }];
  });
}

const PLANS = { chat: planForChat, project: planForProject, task: planForTask, coworker: planForCoworker };

function planForChat(context: RuntimeContext, { action, id }: Subject): Plan | null {
  const { records, directory, environment } = context;
  const { chatsWhere, change } = recordsBy(records);
  const own = chatsWhere((_, key) => key === id)[0];
  if (!own) return null;
  const { thread_id, coworker_id } = own.chat;
  const thread = records.get("threads", thread_id ?? "")?.value as Fields | undefined;
  // With the chat of its lead goes the whole thread.
  const isThread = thread_id !== null && thread?.lead_coworker_id === coworker_id;
  const chats = isThread ? chatsWhere((chat) => chat.thread_id === thread_id) : [own];
  const setArchived = (archived: boolean) => {
    for (const chat of chats)
      change("chats", chat.id, { archived, ...(archived && { pinned_at: undefined }) });
    if (isThread) change("threads", thread_id, { archived });
  };
  if (action === "restore") return { chats: [], write: () => setArchived(false) };
  if (action === "archive")
    return { chats, isBlockedByRequests: true, dismissesTodos: true, write: () => setArchived(true) };
  return {
    chats,
    dismissesTodos: true,
    forgetsChats: true,
    async removeFiles() {
      for (const { chat_id, folder } of chatFolders(directory))
        if (chats.some((chat) => chat.id === chat_id)) await moveToTrash(folder, environment);
    },
    write() {
      for (const chat of chats) records.remove("chats", chat.id);
      if (isThread) records.remove("threads", thread_id);
    },
  };
}

/** The project's own folder stays as it is. */
function planForProject({ records, now }: RuntimeContext, { action, id }: Subject): Plan | null {
  const { rows, chatsWhere, change, remove } = recordsBy(records);
  if (!records.get("projects", id)) return null;
  const isOfProject: Test = ({ project_id }) => project_id === id;
  if (action === "restore")
    return {
      chats: [],
      write() {
        change("projects", id, { archived: undefined });
        // What its tasks would have done meanwhile is not made up for.
        const last_run_at = new Date(now()).toISOString();
        for (const task of rows("trained_tasks")) {
          const schedules = (task.value.schedules ?? []) as readonly Fields[];
          const counted = schedules.map((own) => (isOfProject(own, task.id) ? { ...own, last_run_at } : own));
          if (schedules.some((own) => isOfProject(own, task.id)))
            change("trained_tasks", task.id, { schedules: counted as JsonValue });
        }
      },
    };
  const chats = chatsWhere(isOfProject);
  if (action === "archive") return { chats, write: () => change("projects", id, { archived: true }) };
  return {
    chats,
    dismissesTodos: true,
    forgetsChats: true,
    write() {
      for (const collection of ["chats", "threads", "trained_tasks", "hard_limits", "memory_suggestions"])
        remove(collection, isOfProject);
      for (const task of rows("trained_tasks")) {
        const schedules = (task.value.schedules ?? []) as readonly Fields[];
        const kept = schedules.filter(({ project_id }) => project_id !== id);
        if (kept.length < schedules.length)
          change("trained_tasks", task.id, { schedules: kept as JsonValue });
      }
      records.remove("projects", id);
    },
  };
}

function planForTask({ records, directory }: RuntimeContext, { action, id }: Subject): Plan | null {
  const task = records.get("trained_tasks", id)?.value as Fields | undefined;
  if (action !== "remove" || !task) return null;
  const coworker = String(task.coworker_id);
  const skill = SkillNameSchema.safeParse(task.skill).data;
  const others = recordsBy(records).rows(
    "trained_tasks",
    (other, key) => key !== id && other.coworker_id === coworker && other.skill === skill,
  );
  return {
    chats: [],
    async removeFiles() {
      if (skill === undefined || others.length > 0) return;
      await rm(join(coworkerFolder(directory, coworker), "skills", skill), { recursive: true, force: true });
    },
    write: () => void records.remove("trained_tasks", id),
  };
}

/** What was said with a coworker stays, archived, and so do the threads that it led. */
function planForCoworker({ records, directory }: RuntimeContext, { action, id }: Subject): Plan | null {
  if (action !== "remove" || !records.get("coworkers", id)) return null;
  const { rows, chatsWhere, change, remove } = recordsBy(records);
  const threads = rows("threads", ({ lead_coworker_id }) => lead_coworker_id === id).map((row) => row.id);
  const chats = chatsWhere(
    ({ coworker_id, thread_id }) => coworker_id === id || threads.includes(String(thread_id)),
  );
  return {
    chats,
    dismissesTodos: true,
    removeFiles: () => rm(coworkerFolder(directory, id), { recursive: true, force: true }),
    write() {
      for (const chat of chats) change("chats", chat.id, { archived: true, pinned_at: undefined });
      for (const thread of threads) change("threads", thread, { archived: true });
      for (const project of rows("projects", ({ lead_coworker_id }) => lead_coworker_id === id)) {
        const isTeammate: Test = ({ project_id, coworker_id }) =>
          project_id === project.id &&
          coworker_id !== id &&
          records.get("coworkers", String(coworker_id)) !== null;
        const next = rows("chats", isTeammate).at(-1)?.value.coworker_id;
        change("projects", project.id, { lead_coworker_id: next, ...(next && { lead_promoted: true }) });
      }
      for (const collection of ["trained_tasks", "hard_limits"])
        remove(collection, ({ coworker_id }) => coworker_id === id);
      records.remove("coworkers", id);
    },
  };
}

function recordsBy(records: Records) {
  function rows(collection: string, test: Test = () => true): readonly Row[] {
    const found: Row[] = [];
    for (let after: string | undefined; ; ) {
      const page = records.list(collection, { limit: PAGE, after }) as readonly Row[];
      found.push(...page.filter((row) => test(row.value, row.id)));
      if (page.length < PAGE) return found;
      after = page.at(-1)?.id;
    }
  }
  return {
    rows,
    chatsWhere: (test: Test): readonly ChatRow[] =>
      rows("chats", test).flatMap(({ id, value }) => {
        const chat = ChatSchema.safeParse(value).data;
        return chat ? [{ id, chat }] : [];
      }),
    /** Changes fields of a record as it stands by now; undefined takes one away. */
    change(collection: string, id: string, fields: Fields): void {
      const stored = records.get(collection, id);
      if (stored) records.put(collection, id, { ...(stored.value as object), ...fields } as JsonValue);
    },
    remove(collection: string, test: Test): number {
      const found = rows(collection, test);
      for (const { id } of found) records.remove(collection, id);
      return found.length;
    },
  };
}
