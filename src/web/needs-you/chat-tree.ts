import { sameElements, structurallyEqual } from "@mivo/shared/values/equality";
import { reuseUnchanged } from "@mivo/shared/values/reuse";
import { anyAncestor, type ParentOf } from "../stores/session-parents";
import type { StatusDescriptor } from "../stores/session-status";

// Chats as the sidebar groups them: by project and coworker, those that a chat started below it, pinned ones on top.

/** What a chat's record says of it. */
export interface ChatRecordRow {
  readonly id: string;
  readonly threadId: string | null;
  readonly activeSessionId: string;
  readonly coworkerId: string;
  /** Null for a chat outside projects. */
  readonly projectId: string | null;
  readonly archived: boolean;
  readonly title: string;
  /** The folder in which a chat outside projects works. */
  readonly place: string | null;
  readonly pinnedAt: number | null;
  /** A coworker's message started it, for a teammate. */
  readonly startedForTeammate: boolean;
  /** A trained task for which it was started, by its schedule or by the person. */
  readonly task: "scheduled" | "manual" | null;
  /** When that task runs. */
  readonly schedule: string | null;
  /** The time of the schedule that started the chat. */
  readonly ranAt: number | null;
}

/** What lists show of a chat. */
export interface ChatRow extends ChatRecordRow {
  readonly unread: boolean;
  /** The sessions at work or done that have something new. */
  readonly unreadSessionIds: readonly string[];
  readonly badge: StatusDescriptor | null;
}

/** Work that goes on below a chat. */
export interface HelperTask {
  readonly id: string;
  /** "subagent": within the session itself. "learning": the coworker learns from the chat. */
  readonly kind: "subagent" | "session" | "learning";
  /** Markdown, for a session: what it wrote first. */
  readonly task: string | null;
  /** It waits for the person. */
  readonly waiting: boolean;
  readonly sessionId: string;
}

export interface ChatTreeRow {
  readonly id: string;
  readonly threadId: string | null;
  readonly title: string;
  readonly unread: boolean;
  readonly unreadSessionIds: readonly string[];
  readonly badge: StatusDescriptor | null;
  readonly schedule: string | null;
  readonly ranAt: number | null;
  /** Another chat started it, and it stands below that one. */
  readonly helper: boolean;
  /** How much waits for the person. */
  readonly pending: number;
  readonly running: boolean;
  readonly runningSessionId: string | null;
  readonly helpers: readonly HelperTask[];
}

export interface PinnedRow extends ChatTreeRow {
  readonly projectId: string | null;
  /** The coworker's name. */
  readonly coworker: string;
  /** Whose chat it is, and where. */
  readonly origin: string;
}

export interface CoworkerChats {
  readonly id: string;
  readonly name: string;
  readonly chats: readonly ChatTreeRow[];
}

export interface ProjectChats {
  readonly id: string;
  readonly name: string;
  readonly coworkers: readonly CoworkerChats[];
}

export interface ChatTree {
  readonly pinned: readonly PinnedRow[];
  readonly projects: readonly ProjectChats[];
  readonly personal: readonly CoworkerChats[];
  /** Chats that coworkers started for teammates: they show in the threads. */
  readonly hiddenChatIds: readonly string[];
}

export interface TreeCoworker {
  readonly id: string;
  readonly name: string;
  readonly projectIds: readonly string[];
}

/** Where each chat stands. It changes with the records, not with what the chats are doing. */
export interface ChatArrangement {
  readonly chats: ReadonlyMap<string, ChatRecordRow>;
  readonly bySession: ReadonlyMap<string, ChatRecordRow>;
  readonly pinned: readonly PinnedSlot[];
  readonly projects: readonly ProjectPlan[];
  readonly personal: readonly CoworkerPlan[];
  readonly hiddenChatIds: readonly string[];
  /** Every chat that the tree shows or hides. */
  readonly chatIds: ReadonlySet<string>;
  /** Under whom each chat stands; pinned ones stand under nobody. */
  readonly planOf: ReadonlyMap<string, CoworkerPlan>;
  /** What the tree said last of the chats in which something goes on. */
  lively: ReadonlyMap<string, object>;
}

interface ChatSlot {
  /** The chat's. */
  readonly id: string;
  readonly chat: ChatRecordRow;
  readonly helper: boolean;
}
interface PinnedSlot extends ChatSlot, Pick<PinnedRow, "projectId" | "coworker" | "origin"> {}
interface CoworkerPlan {
  readonly id: string;
  readonly name: string;
  readonly slots: readonly ChatSlot[];
}
interface ProjectPlan {
  readonly id: string;
  readonly name: string;
  readonly coworkers: readonly CoworkerPlan[];
}

// What was drawn last of each part of an arrangement: of a slot also for which row.
const drawnSlots = new WeakMap<ChatSlot, { readonly chat: ChatRow; readonly row: ChatTreeRow }>();
const drawnCoworkers = new WeakMap<CoworkerPlan, CoworkerChats>();
const drawnProjects = new WeakMap<ProjectPlan, ProjectChats>();

interface ArrangementInput {
  readonly projects: readonly { readonly id: string; readonly name: string }[];
  readonly coworkers: readonly TreeCoworker[];
  readonly chats: readonly ChatRecordRow[];
  readonly parentOf: ParentOf;
}

/** Which chat started which. */
interface Lineage {
  /** The next chat up. */
  readonly parentOf: (chatId: string) => ChatRecordRow | null;
  readonly childrenOf: (chatId: string) => readonly ChatRecordRow[];
  /** Those that are not put away, and stand below none that is. */
  readonly live: readonly ChatRecordRow[];
}

function lineageOf(byId: ReadonlyMap<string, ChatRecordRow>, parentOfSession: ParentOf): Lineage {
  const parents = new Map<string, ChatRecordRow>();
  for (const id of byId.keys()) {
    const above = parentOfSession(id);
    if (above === null) continue;
    // A chat that moved to another session starts others from there.
    let parent: ChatRecordRow | undefined;
    anyAncestor(
      above,
      (session) => {
        parent = byId.get(session);
        return parent !== undefined;
      },
      parentOfSession,
    );
    if (parent && parent.id !== id) parents.set(id, parent);
  }
  const parentOf = (id: string) => parents.get(id) ?? null;
  const live = [...byId.values()].filter((chat) => !isArchivedInTree(chat, parentOf));
  const children = new Map<string, ChatRecordRow[]>();
  for (const chat of live) {
    const parent = parentOf(chat.id);
    if (parent) listUnder(children, parent.id, chat);
  }
  return { parentOf, live, childrenOf: (id) => children.get(id) ?? [] };
}

function listUnder<T>(lists: Map<string, T[]>, key: string, ...items: readonly T[]): void {
  const known = lists.get(key);
  if (known) known.push(...items);
  else lists.set(key, [...items]);
}

/** The chat, or one above it, is put away. */
function isArchivedInTree(chat: ChatRecordRow, parentOf: Lineage["parentOf"]): boolean {
  const seen = new Set<ChatRecordRow>();
  for (let each: ChatRecordRow | null = chat; each && !seen.has(each); each = parentOf(each.id)) {
    if (each.archived) return true;
    seen.add(each);
  }
  return false;
}

/** The chat at the top of those that started one another; of a circle, the one with the smallest id. */
function rootOfChatChain(chatId: string, parentOf: Lineage["parentOf"]): string {
  const path = [chatId];
  for (let parent = parentOf(chatId); parent; parent = parentOf(parent.id)) {
    const start = path.indexOf(parent.id);
    if (start !== -1) return path.slice(start).toSorted()[0] ?? chatId;
    path.push(parent.id);
  }
  return path.at(-1) ?? chatId;
}

/** What stands where it stood in the earlier arrangement is the same object, and need not be drawn again. */
export function arrangeChats(
  { projects, coworkers, chats, parentOf }: ArrangementInput,
  earlier: ChatArrangement | null = null,
): ChatArrangement {
  const byId = new Map(chats.map((chat) => [chat.id, chat]));
  const lineage = lineageOf(byId, parentOf);

  const hidden = new Set<ChatRecordRow>();
  const hide = (chat: ChatRecordRow) => {
    if (hidden.has(chat)) return;
    hidden.add(chat);
    lineage.childrenOf(chat.id).forEach(hide);
  };
  for (const chat of lineage.live) if (chat.startedForTeammate) hide(chat);

  /** The chat and those below it, top down; a pinned one stands elsewhere. */
  function branch(top: ChatRecordRow): readonly ChatSlot[] {
    const found = new Set<ChatRecordRow>();
    const add = (chat: ChatRecordRow) => {
      if (found.has(chat) || hidden.has(chat) || (chat !== top && chat.pinnedAt !== null)) return;
      found.add(chat);
      lineage.childrenOf(chat.id).forEach(add);
    };
    add(top);
    return [...found].map((chat) => ({ id: chat.id, chat, helper: chat !== top }));
  }

  const projectNames = new Map(projects.map(({ id, name }) => [id, name]));
  const coworkerNames = new Map(coworkers.map(({ id, name }) => [id, name]));
  const worksIn = new Map(coworkers.map(({ id, projectIds }) => [id, new Set(projectIds)]));
  const isPlaced = ({ coworkerId, projectId }: ChatRecordRow) =>
    projectId === null
      ? coworkerNames.has(coworkerId)
      : projectNames.has(projectId) && worksIn.get(coworkerId)?.has(projectId) === true;

  const slots = new Map<string, ChatSlot[]>();
  const pinnedTops: ChatRecordRow[] = [];
  for (const chat of lineage.live) {
    if (hidden.has(chat) || !isPlaced(chat)) continue;
    if (chat.pinnedAt !== null) pinnedTops.push(chat);
    else if (rootOfChatChain(chat.id, lineage.parentOf) === chat.id)
      listUnder(slots, placeKey(chat.projectId, chat.coworkerId), ...branch(chat));
  }
  const pinned = pinnedTops
    .toSorted((a, b) => (b.pinnedAt ?? 0) - (a.pinnedAt ?? 0))
    .flatMap(branch)
    .map((slot): PinnedSlot => {
      const { chat } = slot;
      const { projectId } = chat;
      const coworker = coworkerNames.get(chat.coworkerId) ?? "";
      const where = projectId === null ? chat.place : projectNames.get(projectId);
      return { ...slot, projectId, coworker, origin: where ? `${coworker} · ${where}` : coworker };
    });

  // Most coworkers have no chat in most projects.
  const idle = new Map(
    coworkers.map(({ id, name }): [string, CoworkerPlan] => [id, { id, name, slots: [] }]),
  );
  const planOf = (projectId: string | null, { id, name }: TreeCoworker): CoworkerPlan => {
    const own = slots.get(placeKey(projectId, id));
    return (own ? undefined : idle.get(id)) ?? { id, name, slots: own ?? [] };
  };
  const planned = reuseUnchanged(earlier, {
    pinned,
    projects: projects.map(({ id, name }) => ({
      id,
      name,
      coworkers: coworkers
        .filter((coworker) => worksIn.get(coworker.id)?.has(id))
        .map((coworker) => planOf(id, coworker)),
    })),
    personal: coworkers.map((coworker) => planOf(null, coworker)),
  });
  const plans = [...planned.projects.flatMap((project) => project.coworkers), ...planned.personal];
  const shown = [...pinned, ...[...slots.values()].flat()].map(({ chat }) => chat.id);
  const hiddenChatIds = [...hidden].map(({ id }) => id);
  return {
    chats: byId,
    bySession: new Map(chats.map((chat) => [chat.activeSessionId, chat])),
    ...planned,
    hiddenChatIds,
    chatIds: new Set([...hiddenChatIds, ...shown]),
    planOf: new Map(plans.flatMap((plan) => plan.slots.map(({ chat }) => [chat.id, plan]))),
    lively: earlier?.lively ?? new Map(),
  };
}

const placeKey = (projectId: string | null, coworkerId: string) => `${projectId ?? ""} ${coworkerId}`;

interface ChatTreeInput {
  readonly arrangement: ChatArrangement;
  readonly rowOf: (chatId: string) => ChatRow | undefined;
  readonly isRunning: (sessionId: string) => boolean;
  /** How much waits for the person, by the id of a chat or of the session in which it goes on. */
  readonly pending: ReadonlyMap<string, number>;
  readonly helpers: ReadonlyMap<string, readonly HelperTask[]>;
  /** The chats in which something goes on, and those whose rows are others than when the tree was last drawn. */
  readonly running: Iterable<string>;
  readonly changed: Iterable<string>;
}

/** Draws the arrangement. Of one that was drawn before, only what may show something else is drawn again. */
export function buildChatTree(input: ChatTreeInput): ChatTree {
  const { arrangement, pending, helpers, running, changed } = input;
  const { pinned, projects, personal, hiddenChatIds, planOf } = arrangement;
  const atWork = new Set(running);
  const lively = new Map(
    [...atWork, ...pending.keys(), ...helpers.keys()].map((id) => [
      id,
      { isAtWork: atWork.has(id), pending: pending.get(id), helpers: helpers.get(id) },
    ]),
  );
  const hasMoved = (id: string) => !structurallyEqual(lively.get(id), arrangement.lively.get(id));
  const moved = [...lively.keys(), ...arrangement.lively.keys()].filter(hasMoved);
  const stale = new Set([...changed, ...moved].map((id) => planOf.get(id)));
  arrangement.lively = lively;
  const drawCoworker = (plan: CoworkerPlan): CoworkerChats => {
    const drawn = drawnCoworkers.get(plan);
    if (drawn && !stale.has(plan)) return drawn;
    const chats = plan.slots.flatMap((slot) => drawRow(slot, input) ?? []);
    if (drawn && sameElements(drawn.chats, chats)) return drawn;
    const next = { id: plan.id, name: plan.name, chats };
    drawnCoworkers.set(plan, next);
    return next;
  };
  const drawProject = (plan: ProjectPlan): ProjectChats => {
    const drawn = drawnProjects.get(plan);
    const coworkers = plan.coworkers.map(drawCoworker);
    if (drawn && sameElements(drawn.coworkers, coworkers)) return drawn;
    const next = { id: plan.id, name: plan.name, coworkers };
    drawnProjects.set(plan, next);
    return next;
  };
  return {
    pinned: pinned.flatMap((slot) => {
      const row = drawRow(slot, input);
      const { projectId, coworker, origin } = slot;
      return row ? [{ ...row, projectId, coworker, origin }] : [];
    }),
    projects: projects.map(drawProject),
    personal: personal.map(drawCoworker),
    hiddenChatIds,
  };
}

const NO_TASKS: readonly HelperTask[] = [];

function drawRow(slot: ChatSlot, { rowOf, isRunning, pending, helpers }: ChatTreeInput): ChatTreeRow | null {
  const { id, activeSessionId } = slot.chat;
  const chat = rowOf(id);
  if (!chat) return null;
  const running = isRunning(activeSessionId);
  const elsewhere = activeSessionId === id ? 0 : (pending.get(activeSessionId) ?? 0);
  const count = (pending.get(id) ?? 0) + elsewhere;
  const tasks = helpers.get(id) ?? NO_TASKS;
  const drawn = drawnSlots.get(slot);
  const last = drawn?.row;
  if (
    last &&
    drawn?.chat === chat &&
    last.running === running &&
    last.pending === count &&
    last.helpers === tasks
  )
    return last;
  const row = reuseUnchanged(last, {
    id,
    threadId: chat.threadId,
    title: chat.title,
    unread: chat.unread,
    unreadSessionIds: chat.unreadSessionIds,
    badge: chat.badge,
    schedule: chat.schedule,
    ranAt: chat.ranAt,
    helper: slot.helper,
    pending: count,
    running,
    runningSessionId: running ? activeSessionId : null,
    helpers: tasks,
  });
  drawnSlots.set(slot, { chat, row });
  return row;
}
