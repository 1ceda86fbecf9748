import { sameElements } from "@mivo/shared/values/equality";
import { reuseUnchanged } from "@mivo/shared/values/reuse";
import { useSyncExternalStore } from "react";
import { useSignedOutEngines } from "../../engines/status/use-rows";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { type ChannelProject, type NeedsYouBoard, needsYouBoard } from "../../needs-you/board";
import type {
  ChatTreeRow,
  CoworkerChats,
  HelperTask,
  PinnedRow,
  ProjectChats,
} from "../../needs-you/chat-tree";
import type { ThreadRow } from "../../needs-you/thread-rows";
import type { Route } from "../../router/parse-route";
import { getChatsView, getCoworkers, getProjects } from "../../stores/records";
import type { StatusDescriptor } from "../../stores/session-status";
import { sidebarTargetForRoute } from "../../window/menu-commands";

/** A chat or thread as the sidebar shows it. */
export interface SidebarRow {
  readonly id: string;
  /** Null for a thread whose lead has no chat yet. */
  readonly chatId: string | null;
  readonly title: string;
  /** Whose chat a pinned one is, and where. */
  readonly origin: string | null;
  /** Another chat started it, and it stands below that one. */
  readonly isHelper: boolean;
  readonly isUnread: boolean;
  /** How much waits for the person. */
  readonly count: number;
  readonly status: StatusDescriptor | null;
  readonly isRunning: boolean;
  readonly schedule: string | null;
  /** When the task ran that the chat is about: the others of its runs have the same title. */
  readonly ranAt: number | null;
  readonly agent: string;
  readonly helpers: readonly HelperTask[];
  /** The sessions whose events are worth following while the row shows; ids are separated by commas. */
  readonly historySessions: string;
  /** The chats of a thread's other teammates. */
  readonly others: readonly SidebarRow[];
}

export interface SidebarProject {
  readonly id: string;
  readonly name: string;
  /** Threads, and behind them the chats that belong to none. */
  readonly rows: readonly SidebarRow[];
  readonly needsYou: number;
  readonly unreadThreads: number;
  readonly canStartThread: boolean;
}

export interface SidebarCoworker {
  readonly id: string;
  readonly name: string;
  readonly rows: readonly SidebarRow[];
}

export interface SidebarDestinations {
  readonly needsYouCount: number;
  readonly pinned: readonly SidebarRow[];
  readonly projects: readonly SidebarProject[];
  readonly coworkers: readonly SidebarCoworker[];
}

const NEEDS_YOU: StatusDescriptor = { key: "status.needsYou", tone: "needs", resume: null };

const historySessions = (
  helpers: readonly HelperTask[],
  running: string | null,
  unread: readonly string[],
): string => {
  // Most chats rest.
  if (running === null && unread.length === 0 && helpers.length === 0) return "";
  const sessions = helpers.filter(({ kind }) => kind === "session").map(({ sessionId }) => sessionId);
  return [...new Set([...unread, ...sessions, ...(running === null ? [] : [running])])].toSorted().join();
};

const NO_ROWS: readonly SidebarRow[] = [];

const chatRows = new WeakMap<ChatTreeRow, SidebarRow>();

function chatRow(chat: ChatTreeRow, agent: string): SidebarRow {
  const known = chatRows.get(chat);
  if (known?.agent === agent) return known;
  const row = newChatRow(chat, agent);
  chatRows.set(chat, row);
  return row;
}

// Written out: thousands of these are made when the sidebar is drawn for the first time.
const newChatRow = (chat: ChatTreeRow, agent: string): SidebarRow => ({
  id: chat.id,
  chatId: chat.id,
  title: chat.title,
  origin: null,
  isHelper: chat.helper,
  isUnread: chat.unread,
  count: chat.pending,
  status: chat.badge && (chat.pending > 0 ? NEEDS_YOU : chat.badge),
  isRunning: chat.running,
  schedule: chat.schedule,
  ranAt: chat.ranAt,
  agent,
  helpers: chat.helpers,
  historySessions: historySessions(chat.helpers, chat.runningSessionId, chat.unreadSessionIds),
  others: NO_ROWS,
});

/** A teammate's chat in a thread. They often begin with the same message, so the teammate's name tells them apart. */
const teammateRow = (chat: ChatTreeRow, agent: string): SidebarRow => ({
  ...chatRow(chat, agent),
  title: agent,
});

type NamedChat = readonly [chat: ChatTreeRow, agent: string];
const NO_CHATS: readonly NamedChat[] = [];
const NO_HELPERS: readonly HelperTask[] = [];

function threadRow(thread: ThreadRow, chats: readonly NamedChat[]): SidebarRow {
  const { id, chatId, unreadSessionIds } = thread;
  const chat = chats.find(([each]) => each.id === chatId)?.[0];
  const helpers = chat?.helpers ?? NO_HELPERS;
  const others = chats.filter(([each]) => each.id !== chatId);
  return {
    id,
    chatId,
    title: thread.title,
    origin: null,
    isHelper: false,
    isUnread: thread.unread,
    count: thread.needsYouCount,
    status: thread.badge,
    isRunning: false,
    schedule: chat?.schedule ?? null,
    ranAt: chat?.ranAt ?? null,
    agent: thread.lead.name,
    helpers,
    historySessions: historySessions(helpers, chat?.runningSessionId ?? null, unreadSessionIds),
    others: others.length === 0 ? NO_ROWS : others.map(([each, agent]) => teammateRow(each, agent)),
  };
}

const threadOf = (channels: readonly ChannelProject[], { id, projectId }: PinnedRow) =>
  channels.find((channel) => channel.id === projectId)?.threads.find(({ chatId }) => chatId === id);

function pinnedRow(chat: PinnedRow, channels: readonly ChannelProject[]): SidebarRow {
  const thread = threadOf(channels, chat);
  const row = { ...chatRow(chat, chat.coworker), origin: chat.origin };
  if (!thread) return row;
  const { helpers, runningSessionId } = chat;
  return {
    ...row,
    isUnread: thread.unread,
    count: thread.needsYouCount,
    status: thread.badge,
    historySessions: historySessions(helpers, runningSessionId, thread.unreadSessionIds),
  };
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, each) => total + each, 0);

function sidebarProject(
  { id, name, threads, newThreadCoworkerId }: ChannelProject,
  { coworkers }: ProjectChats,
  pinned: readonly PinnedRow[],
): SidebarProject {
  const chats = coworkers.flatMap((coworker) => coworker.chats.map((chat) => [chat, coworker.name] as const));
  const byThread = new Map<string | null, NamedChat[]>();
  for (const each of chats) {
    const known = byThread.get(each[0].threadId);
    if (known) known.push(each);
    else byThread.set(each[0].threadId, [each]);
  }
  const open = threads.filter(({ archived }) => !archived);
  const threadChats = new Set(threads.map(({ chatId }) => chatId));
  const isOutsideThreads = (chat: ChatTreeRow) => chat.threadId === null && !threadChats.has(chat.id);
  const others = chats
    .filter(([chat]) => isOutsideThreads(chat))
    .map(([chat, agent]) => chatRow(chat, agent));
  const pinnedIds = new Set<string | null>(pinned.map((chat) => chat.id));
  return {
    id,
    name,
    rows: [
      ...open
        .filter(({ chatId }) => !pinnedIds.has(chatId))
        .map((thread) => threadRow(thread, byThread.get(thread.id) ?? NO_CHATS)),
      ...others,
    ],
    needsYou:
      sum(open.map(({ needsYouCount }) => needsYouCount)) +
      sum(others.map(({ count }) => count)) +
      sum(pinned.filter(isOutsideThreads).map(({ pending }) => pending)),
    unreadThreads: open.filter(({ unread }) => unread).length,
    canStartThread: newThreadCoworkerId !== null,
  };
}

const sidebarCoworker = ({ id, name, chats }: CoworkerChats): SidebarCoworker => ({
  id,
  name,
  rows: chats.map((chat) => chatRow(chat, name)),
});

/** Builds each item only when what it is made of has changed, and gives what shows the same as the same object. */
function createItems<Item extends { readonly id: string }>() {
  let known: ReadonlyMap<string, { readonly parts: readonly unknown[]; readonly item: Item }> = new Map();
  return <Source extends { readonly id: string }>(
    sources: readonly Source[],
    partsOf: (source: Source) => readonly unknown[],
    build: (source: Source) => Item,
  ): readonly Item[] => {
    const next = sources.map((source) => {
      const earlier = known.get(source.id);
      const parts = partsOf(source);
      if (earlier && sameElements(earlier.parts, parts)) return earlier;
      return { parts, item: reuseUnchanged(earlier?.item, build(source)) };
    });
    known = new Map(next.map((entry) => [entry.item.id, entry]));
    return next.map(({ item }) => item);
  };
}

/** Where the person can go, with all that is to be told of each place. */
export function createSidebarDestinations() {
  const projectItems = createItems<SidebarProject>();
  const coworkerItems = createItems<SidebarCoworker>();
  let last: SidebarDestinations | null = null;
  return ({ model }: Pick<NeedsYouBoard, "model">): SidebarDestinations => {
    const { pinned, channelProjects } = model;
    const chatsOf = new Map(model.projects.map((project) => [project.id, project]));
    const pinnedIn = (id: string) => pinned.filter(({ projectId }) => projectId === id);
    last = reuseUnchanged(last, {
      needsYouCount: model.needsYouCount,
      pinned: pinned.map((chat) => pinnedRow(chat, channelProjects)),
      projects: projectItems(
        channelProjects.filter(({ id }) => chatsOf.has(id)),
        (channel) => [channel, chatsOf.get(channel.id), ...pinnedIn(channel.id)],
        (channel) =>
          sidebarProject(
            channel,
            chatsOf.get(channel.id) ?? { ...channel, coworkers: [] },
            pinnedIn(channel.id),
          ),
      ),
      coworkers: coworkerItems(model.personal, (coworker) => [coworker], sidebarCoworker),
    });
    return last;
  };
}

interface RowBar {
  readonly label: MessageKey;
  readonly tone: "working" | "stalled" | "stopped" | "unread";
}

/** The mark at the start of a row: what its coworker does counts for more than what is new. */
export function rowBar({
  status,
  isRunning,
  isUnread,
}: Pick<SidebarRow, "status" | "isRunning" | "isUnread">) {
  if (status?.tone === "working" || status?.tone === "stalled" || status?.tone === "stopped")
    return { label: status.key, tone: status.tone } satisfies RowBar;
  if (!status && isRunning) return { label: "status.working", tone: "working" } satisfies RowBar;
  return isUnread ? ({ label: "project.channel.unread", tone: "unread" } satisfies RowBar) : null;
}

const sidebarDestinations = createSidebarDestinations();
const getDestinations = () => sidebarDestinations(needsYouBoard.getSnapshot());

/** The same object for as long as the sidebar shows the same. */
export function useSidebarModel(): SidebarDestinations {
  return useSyncExternalStore(needsYouBoard.subscribe, getDestinations);
}

/** How much waits for the person, signing in to AI apps included. */
export function useNeedsYouCount(): number {
  const signedOut = useSignedOutEngines().length;
  return useSidebarModel().needsYouCount + signedOut;
}

/** The new-chat screen that fits where the person is; null while there is nobody to chat with. */
export function newChatTarget(route: Route): string | null {
  const projects = getProjects().filter(({ value }) => !value.archived);
  const projectIds = projects.map(({ id }) => id);
  return sidebarTargetForRoute(
    route,
    projects,
    // Whoever works with the person does so in every project.
    getCoworkers().map(({ id }) => ({ id, projectIds })),
    getChatsView().map(({ id, value: { project_id: projectId, coworker_id: coworkerId, archived } }) => ({
      id,
      projectId,
      coworkerId,
      archived,
    })),
  );
}
