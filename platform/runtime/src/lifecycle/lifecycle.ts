import { realpathSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { inFolder } from "@mivo/node/real-folder";
import { removeFolder } from "@mivo/node/remove-folder";
import { answerDraftKey, isDraftOfChat } from "@mivo/shared/records/draft";
import type { ProjectSchedule } from "@mivo/shared/records/trained-task";
import { isOpenSessionState, type SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { LifecycleReply, LifecycleRequest } from "@mivo/shared/runtime/protocol/tools/lifecycle";
import { isAtWork, waitsForPerson } from "@mivo/shared/runtime/session-work";
import type { RuntimeContext } from "../context";
import { removeConversation } from "../folders/conversations";
import { chatFolders, coworkerFolder, isRealFolder } from "../folders/own-folders";
import { moveToTrash } from "../folders/trash";
import type { KnownRecord } from "../records/records";
import { forgetRemoval, notedRemovals, noteRemoval } from "../records/removals";
import { errorText } from "../runtime/log";
import { runsBackground } from "../sessions/background";
import { forgetAnswers, removeSessions, requestsOf, withHelpers } from "../sessions/remove-sessions";

// What becomes of a chat, a project, a task or a coworker when the person archives or removes it. First all work in it
// stops, then its files go, and in the end its records: whatever fails on the way can be tried again.

type ChatRecord = Pick<KnownRecord<"chats">, "id" | "value">;

interface Plan {
  /** Whose work has to stop. */
  readonly chats: readonly ChatRecord[];
  /** What waits for the person's answer comes first. */
  readonly isBlockedByRequests?: boolean;
  /** The to-dos that came up in them are no more. */
  readonly dismissesTodos?: boolean;
  /** What was said in them goes, too. */
  readonly forgetsChats?: boolean;
  readonly removeFiles?: () => Promise<void>;
  /** What may take long, a little at a time. It can be done again where the rest did not follow. */
  readonly ahead?: () => Iterable<unknown>;
  /** Changes the records, all or none. */
  readonly write: () => void;
}
type Subject = Pick<LifecycleRequest, "action" | "id">;

export async function changeLifecycle(
  context: RuntimeContext,
  request: LifecycleRequest,
): Promise<LifecycleReply> {
  if (request.action !== "remove" || !request.confirmed) return change(context, request);
  noteRemoval(context.database, request);
  try {
    return await change(context, request);
  } finally {
    // Whether one that failed goes on is up to the person, who is told.
    forgetRemoval(context.database, request);
  }
}

/** Goes on with what an earlier daemon was removing when it ended, so that no half of it stays; rejects never. */
export async function finishRemovals(context: RuntimeContext): Promise<void> {
  for (const request of notedRemovals(context.database))
    await changeLifecycle(context, request).catch((error: unknown) =>
      context.log("error", "A removal could not go on", { error: errorText(error) }),
    );
}

async function change(context: RuntimeContext, request: LifecycleRequest): Promise<LifecycleReply> {
  const plan = await PLANS[request.target](context, request);
  // It is gone already, perhaps by an earlier try.
  if (!plan) return { state: "done", dismissed: 0 };
  const isWorking = ({ id, state }: OpenSession) => isAtWork(state) || runsBackground(context, id);
  const open = openSessions(context, plan.chats);
  const working = open.filter(isWorking);
  const isAsking = ({ id }: OpenSession) => waitsForPerson(context.sessions.status(id));
  const asking = plan.isBlockedByRequests && working.find(isAsking);
  if (asking) return { state: "blocked", chat_id: asking.chat_id };
  // A chat keeps waiting for a move that has failed, until the person says how it goes on.
  const moves = plan.chats.flatMap(({ value }) => value.pending_continuation ?? []);
  const isMoving = moves.some((move) => context.continuations.isUnderWay(move));
  if (!request.confirmed && (working.length > 0 || isMoving)) return { state: "confirm" };
  try {
    for (const move of moves) context.continuations.giveUp(move);
    const own = plan.chats.flatMap(({ value }) => value.session_ids);
    const forgotten = () => (plan.forgetsChats ? withHelpers(context.database, own) : []);
    // What is removed must not be written to any more, either.
    const stopped = (request.action === "remove" ? open : working).map(({ id }) => id);
    const stops: Promise<unknown>[] = [];
    await inSteps(context, [...new Set([...stopped, ...forgotten()])], (id) =>
      stops.push(context.sessions.cancel(id, true)),
    );
    await Promise.all(stops);
    if (openSessions(context, plan.chats).some(isWorking)) return { state: "partial" };
    await plan.removeFiles?.();
    await inSteps(context, plan.ahead?.() ?? []);
    if (plan.forgetsChats) {
      await inSteps(context, forgotten(), (id) => removeConversation(context, id));
      await inSteps(context, forgetAnswers(context.database, forgotten()));
    }
    const sessions = new Set(own);
    const writeAll = context.database.transaction(() => {
      plan.write();
      if (plan.forgetsChats) {
        const answers = requestsOf(context.database, forgotten()).map((id) => answerDraftKey(id));
        for (const { id: draft } of [...context.records.all("drafts")])
          if (
            plan.chats.some(({ id }) => isDraftOfChat(draft, id)) ||
            answers.some((answer) => draft.startsWith(answer))
          )
            context.records.remove("drafts", draft);
        removeSessions(context.database, forgotten());
      }
      if (!plan.dismissesTodos) return 0;
      const todos = context.records.known("user_tasks").filter(({ value }) => sessions.has(value.session_id));
      for (const { id } of todos) context.records.remove("user_tasks", id);
      return todos.length;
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

/** How long the Runtime may be silent for others. */
const STEP_MS = 20;

/** Goes through the work with pauses, in which others get their answers. What is written in one step is stored at once. */
async function inSteps<Part>(
  { database }: Pick<RuntimeContext, "database">,
  work: Iterable<Part>,
  act: (part: Part) => void = () => {},
): Promise<void> {
  const parts = work[Symbol.iterator]();
  const isOver = database.transaction(() => {
    for (const pause = performance.now() + STEP_MS; performance.now() < pause; ) {
      const { done, value } = parts.next();
      if (done) return true;
      act(value);
    }
    return false;
  });
  while (!isOver()) await setImmediate();
}

/** Takes what was removed out of the files as well. */
async function cleanUp({ database, attachments }: RuntimeContext): Promise<void> {
  database.pragma("wal_checkpoint(TRUNCATE)");
  await attachments.clean();
}

interface OpenSession {
  readonly id: string;
  readonly state: SessionState;
  readonly chat_id: string;
}

/** The open sessions of these chats, and of the helpers that work for them. */
function openSessions({ database }: RuntimeContext, chats: readonly ChatRecord[]): readonly OpenSession[] {
  const own = chats.flatMap(({ id, value }) => value.session_ids.map((session) => [session, id]));
  return database
    .prepare<[string], OpenSession>(
      `WITH RECURSIVE own (id, chat_id) AS (
         SELECT value ->> 0, value ->> 1 FROM json_each(?)
         UNION SELECT sessions.id, chat_id FROM own JOIN sessions ON parent_session_id = own.id)
       SELECT id, state, chat_id FROM own JOIN sessions USING (id)`,
    )
    .all(JSON.stringify(own))
    .filter(({ state }) => isOpenSessionState(state));
}

const PLANS = { chat: planForChat, project: planForProject, task: planForTask, coworker: planForCoworker };

function planForChat(
  { records, directory, environment }: RuntimeContext,
  { action, id }: Subject,
): Plan | null {
  const own = records.read("chats", id)?.value;
  if (!own) return null;
  const { thread_id, coworker_id } = own;
  // With the chat of its lead goes the whole thread.
  const isThread =
    thread_id !== null && records.read("threads", thread_id)?.value?.lead_coworker_id === coworker_id;
  const chats = isThread ? records.known("chats", { thread_id }) : [{ id, value: own }];
  const setArchived = (archived: boolean) => {
    for (const chat of chats)
      records.change("chats", chat.id, (value) => ({
        ...value,
        archived,
        ...(archived && { pinned_at: undefined }),
      }));
    if (isThread) records.change("threads", thread_id, (thread) => ({ ...thread, archived }));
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

const OF_PROJECTS = ["chats", "threads", "trained_tasks", "hard_limits", "memory_suggestions"] as const;

/** The project's own folder stays as it is. */
function planForProject({ records, now }: RuntimeContext, { action, id }: Subject): Plan | null {
  if (!records.get("projects", id)) return null;
  const setArchived = (archived: true | undefined) =>
    records.change("projects", id, (project) => ({ ...project, archived }));
  /** Has the tasks run in the project as `change` says, or not at all. */
  function changeSchedules(change: (schedule: ProjectSchedule) => readonly ProjectSchedule[]): void {
    for (const task of records.known("trained_tasks"))
      if (task.value.schedules.some(({ project_id }) => project_id === id))
        records.write("trained_tasks", task.id, {
          ...task.value,
          schedules: task.value.schedules.flatMap((own) => (own.project_id === id ? change(own) : own)),
        });
  }
  if (action === "restore")
    return {
      chats: [],
      write() {
        setArchived(undefined);
        // What its tasks would have done meanwhile is not made up for.
        const last_run_at = new Date(now()).toISOString();
        changeSchedules((schedule) => [{ ...schedule, last_run_at }]);
      },
    };
  const chats = records.known("chats", { project_id: id });
  if (action === "archive") return { chats, write: () => void setArchived(true) };
  return {
    chats,
    dismissesTodos: true,
    forgetsChats: true,
    write() {
      for (const table of OF_PROJECTS)
        for (const record of records.all(table, { project_id: id })) records.remove(table, record.id);
      changeSchedules(() => []);
      records.remove("projects", id);
    },
  };
}

function planForTask({ records, directory }: RuntimeContext, { action, id }: Subject): Plan | null {
  const task = records.read("trained_tasks", id)?.value;
  if (action !== "remove" || !task) return null;
  const { coworker_id, skill } = task;
  const hasOthers = [...records.all("trained_tasks", { coworker_id, skill })].length > 1;
  return {
    chats: [],
    async removeFiles() {
      if (hasOthers) return;
      const skills = join(coworkerFolder(realpathSync(directory), coworker_id), "skills");
      // Behind a link lies nothing of the task's.
      if (isRealFolder(skills))
        await inFolder(skills, (folder) => rm(join(folder, skill), { recursive: true, force: true }));
    },
    write: () => void records.remove("trained_tasks", id),
  };
}

/** What was said with a coworker stays, archived, and so do the threads that it led. */
async function planForCoworker(context: RuntimeContext, { action, id }: Subject): Promise<Plan | null> {
  const { records, directory } = context;
  if (action !== "remove" || !records.get("coworkers", id)) return null;
  const name = records.read("coworkers", id)?.value?.name;
  const threads = new Set<string>();
  await inSteps(context, records.all("threads", { lead_coworker_id: id }), (thread) =>
    threads.add(thread.id),
  );
  const chats: ChatRecord[] = [];
  /** By project: who came last of those that stay. */
  const others = new Map<string | null, string>();
  await inSteps(context, records.all("chats"), ({ id: chat, value }) => {
    if (!value) return;
    const { coworker_id, project_id, thread_id } = value;
    if (coworker_id === id || threads.has(thread_id ?? "")) chats.push({ id: chat, value });
    if (coworker_id !== id && records.get("coworkers", coworker_id)) others.set(project_id, coworker_id);
  });
  return {
    chats,
    dismissesTodos: true,
    removeFiles: () => removeFolder(coworkerFolder(directory, id)),
    *ahead() {
      for (const chat of chats)
        yield records.change("chats", chat.id, (value) => ({
          ...value,
          archived: true,
          pinned_at: undefined,
          ...(name && value.coworker_id === id && { coworker_name: name }),
        }));
      for (const thread of threads)
        yield records.change("threads", thread, (value) => ({ ...value, archived: true }));
    },
    write() {
      for (const project of records.known("projects", { lead_coworker_id: id })) {
        const next = others.get(project.id);
        records.write("projects", project.id, {
          ...project.value,
          lead_coworker_id: next,
          ...(next !== undefined && { lead_promoted: true }),
        });
      }
      for (const table of ["trained_tasks", "hard_limits"] as const)
        for (const record of records.all(table, { coworker_id: id })) records.remove(table, record.id);
      records.remove("coworkers", id);
    },
  };
}
