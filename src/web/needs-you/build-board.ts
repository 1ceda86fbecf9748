import type { MemorySuggestion } from "@mivo/shared/records/memory-suggestion";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { LateRun } from "@mivo/shared/runtime/protocol/tools/tasks";
import { isAtWork, type UnfinishedWork } from "@mivo/shared/runtime/session-work";
import { type HelperRuns, type HelperWork, helperChatTitle } from "../coworkers/helper-runs";
import type { ProposalGroup } from "../coworkers/open-proposals";
import type { I18n } from "../i18n/use-i18n";
import type { LimitRemovalApproval } from "../limits/removal-approvals";
import { memoizeLast } from "../stores/memo";
import { anyAncestor, type ParentOf } from "../stores/session-parents";
import {
  approvalsOfChats,
  byTime,
  type NeedsYouApproval,
  pendingByChat,
  type RequestOwner,
} from "./approvals-of-chats";
import {
  buildChatTree,
  type ChatArrangement,
  type ChatRecordRow,
  type ChatRow,
  type ChatTree,
  type HelperTask,
  type TreeCoworker,
} from "./chat-tree";
import { runningHelperTasks } from "./helper-tasks";
import { type HelperPermission, helperPermissionsByChat } from "./pending";
import type { SessionFacts } from "./session-facts";
import type { TodoRow } from "./todos";
import {
  type LateTask,
  type ProposalRow,
  type ProposedLimits,
  type SuggestedNote,
  type UnfinishedChat,
  type Waiting,
  waitingCount,
} from "./waiting";

/** The board without the threads of the projects. */
export interface BoardCore {
  /** Everything that waits for the person. */
  readonly waiting: readonly Waiting[];
  /** What of it is asked, the oldest first. */
  readonly approvals: readonly NeedsYouApproval[];
  /** Also those that are put away. */
  readonly projects: readonly Named[];
  readonly coworkers: readonly TreeCoworker[];
  readonly chats: readonly ChatRow[];
  /** By chat: what helpers do for it just now. */
  readonly helpers: Readonly<Record<string, readonly HelperTask[]>>;
  /** By chat: what they ask, also what their coworker may still answer. */
  readonly helperPermissions: Readonly<Record<string, readonly HelperPermission[]>>;
  readonly model: ChatTree & {
    /** How much waits for the person. */
    readonly needsYouCount: number;
  };
}

interface Named {
  readonly id: string;
  readonly name: string;
}

export interface BoardInputs {
  readonly text: I18n["text"];
  readonly now: number;
  readonly projects: readonly Named[];
  /** Those that are not put away. */
  readonly shownProjects: readonly Named[];
  readonly coworkers: readonly TreeCoworker[];
  readonly arrangement: ChatArrangement;
  readonly chats: ReadonlyMap<string, ChatRow>;
  /** Those that are others than when the arrangement was last used. */
  readonly changedChats: Iterable<string>;
  /** The sessions at work, and those that wait for the person. */
  readonly busy: Iterable<string>;
  readonly factsOf: (sessionId: string) => SessionFacts | undefined;
  /** Of a session that is only listed. */
  readonly listedState: (sessionId: string) => SessionState | undefined;
  readonly parentOf: ParentOf;
  /** Whether the session only sums up a chat that moves to another AI app. */
  readonly isSummary: (sessionId: string) => boolean;
  readonly runs: HelperRuns;
  /** The sessions that turn limits into their policies. */
  readonly compiling: ReadonlyMap<string, HelperWork>;
  /** By session: work that stands still. Another map once that changes. */
  readonly unfinished: ReadonlyMap<string, UnfinishedWork>;
  /** By chat: the cards of proposals that are open. */
  readonly proposals: Readonly<Record<string, readonly ProposalGroup[]>>;
  /** The chats in which other limits are proposed. */
  readonly limitProposals: readonly string[];
  readonly removals: readonly LimitRemovalApproval[];
  readonly todos: readonly TodoRow[];
  readonly notes: readonly { readonly id: string; readonly value: MemorySuggestion }[];
  readonly lateRuns: readonly LateRun[];
  /** Whose task it is. */
  readonly coworkerOfTask: (taskId: string) => string | undefined;
}

interface BuiltBoard {
  readonly core: BoardCore;
  /** When a helper's request that is held back is due. */
  readonly nextDue: number | null;
}

export function buildNeedsYouBoard(inputs: BoardInputs): BuiltBoard {
  const { projects, coworkers, arrangement, chats, runs, parentOf, factsOf } = inputs;
  const ownerOf = requestOwners(inputs);
  const busy = [...inputs.busy].flatMap((id) => {
    const facts = factsOf(id);
    return facts ? [[id, facts] as const] : [];
  });
  const waiting = busy.flatMap(([sessionId, { requests }]) => {
    const owner = requests.length > 0 ? ownerOf(sessionId) : null;
    return owner ? [{ sessionId, requests, owner }] : [];
  });
  const { approvals: asked, nextDue } = approvalsOfChats({
    waiting,
    factsOf,
    listedState: inputs.listedState,
    now: inputs.now,
  });
  const approvals = [...asked, ...inputs.removals].toSorted(byTime);
  const proposed = proposalsOfChats(inputs);

  const pending = new Map(pendingByChat(approvals, runs.helpers));
  for (const { chatId } of proposed) pending.set(chatId, (pending.get(chatId) ?? 0) + 1);
  const helpers = runningHelperTasks({
    arrangement,
    running: busy.filter(([id, { state }]) => isAtWork(state) && !inputs.isSummary(id)),
    runs,
    parentOf,
  });
  const tree = buildChatTree({
    arrangement,
    pending,
    rowOf: (id) => chats.get(id),
    isRunning: (id) => isAtWork(factsOf(id)?.state),
    running: busy.flatMap(([id]) => arrangement.bySession.get(id)?.id ?? []),
    changed: inputs.changedChats,
    helpers,
  });
  const waits = [
    ...approvals,
    ...unfinishedChats(inputs.unfinished, arrangement, coworkers, inputs.shownProjects),
    ...inputs.todos,
    ...proposed,
    ...suggestedNotes(inputs),
    ...lateTasks(inputs),
  ];
  return {
    core: {
      waiting: waits,
      approvals,
      projects,
      coworkers,
      chats: [...chats.values()],
      helpers: Object.fromEntries(helpers),
      helperPermissions: helperPermissionsByChat(waiting),
      model: { ...tree, needsYouCount: waitingCount(waits) },
    },
    nextDue,
  };
}

const nameIn = (named: readonly Named[], id: string): string | undefined =>
  named.find((each) => each.id === id)?.name;

type Places = Pick<BoardInputs, "coworkers" | "shownProjects" | "arrangement">;

/** Whose chat it is and where; null where nobody is left, or it is put away. */
function ownerOfChat(
  { coworkers, shownProjects, arrangement }: Places,
  chat: ChatRecordRow | undefined,
): RequestOwner | null {
  if (!chat) return null;
  const { id, projectId, place, coworkerId, activeSessionId, title, task } = chat;
  const agent = nameIn(coworkers, coworkerId);
  const project = projectId === null ? place : nameIn(shownProjects, projectId);
  if (!arrangement.chatIds.has(id) || agent === undefined || project === undefined) return null;
  const scheduled = task === "scheduled";
  return { chatId: id, activeSessionId, agent, project: project ?? "", chat: title, scheduled };
}

function placeOfChat(places: Places, chat: ChatRecordRow | undefined) {
  const owner = ownerOfChat(places, chat);
  if (!owner) return null;
  const { activeSessionId: _session, scheduled: _task, ...place } = owner;
  return place;
}

function proposalsOfChats(inputs: BoardInputs): readonly (ProposalRow | ProposedLimits)[] {
  const { chats } = inputs.arrangement;
  const setUps = Object.entries(inputs.proposals).flatMap(([chatId, groups]) => {
    const place = placeOfChat(inputs, chats.get(chatId));
    return place ? groups.map((group) => ({ type: "proposal" as const, ...place, group })) : [];
  });
  const limits = inputs.limitProposals.flatMap((chatId) => {
    const place = placeOfChat(inputs, chats.get(chatId));
    return place ? [{ type: "limits" as const, ...place }] : [];
  });
  return [...setUps, ...limits];
}

/** There may be many of them, and they seldom change. */
const unfinishedChats = memoizeLast(
  (
    unfinished: BoardInputs["unfinished"],
    arrangement: ChatArrangement,
    coworkers: readonly TreeCoworker[],
    shownProjects: readonly Named[],
  ): readonly UnfinishedChat[] =>
    [...unfinished].flatMap(([sessionId, work]) => {
      const chat = arrangement.bySession.get(sessionId);
      const place = placeOfChat({ arrangement, coworkers, shownProjects }, chat);
      return place ? [{ type: "unfinished", ...place, ...work }] : [];
    }),
);

const suggestedNotes = ({ notes, coworkers, shownProjects, text }: BoardInputs): readonly SuggestedNote[] =>
  notes.flatMap(({ id, value }) => {
    const project = nameIn(shownProjects, value.project_id);
    if (project === undefined) return [];
    const agent = nameIn(coworkers, value.source) ?? text("chat.team.unknownSender");
    return [{ type: "note", id, suggestion: value, chatId: null, agent, project, chat: "" }];
  });

const lateTasks = (inputs: BoardInputs): readonly LateTask[] =>
  inputs.lateRuns.flatMap(({ task_id: taskId, title: task, project_id: projectId, scheduled_for }) => {
    const coworkerId = inputs.coworkerOfTask(taskId);
    const agent = coworkerId && nameIn(inputs.coworkers, coworkerId);
    const project = projectId === null ? "" : nameIn(inputs.shownProjects, projectId);
    if (!coworkerId || agent === undefined || project === undefined) return [];
    const place = { chatId: null, agent, project, chat: "" };
    return [{ type: "late", taskId, coworkerId, projectId, task, at: Date.parse(scheduled_for), ...place }];
  });

/** Tells whom a session works for; null where nobody is left, or the chat is put away. */
function requestOwners(inputs: BoardInputs): (sessionId: string) => RequestOwner | null {
  const { coworkers, shownProjects, arrangement, runs, compiling, parentOf, text } = inputs;

  function ofHelper(id: string, { coworkerId, projectId, chat }: HelperWork): RequestOwner | null {
    const agent = nameIn(coworkers, coworkerId);
    const project = projectId === null ? text("profile.layer.everywhere") : nameIn(shownProjects, projectId);
    if (agent === undefined || project === undefined) return null;
    const title = helperChatTitle(runs, id, coworkers, text) ?? chat;
    return { chatId: id, activeSessionId: id, agent, project, chat: title, scheduled: false };
  }

  return (sessionId) => {
    const { chats, bySession } = arrangement;
    // What a session asked before its chat went on elsewhere moved along.
    if (chats.has(sessionId) && !bySession.has(sessionId)) return null;
    let owner: RequestOwner | null = null;
    anyAncestor(
      sessionId,
      (id) => {
        const work = runs.helpers.get(id) ?? compiling.get(id);
        const chat = bySession.get(id) ?? chats.get(id);
        if (work) owner = ofHelper(id, work);
        else if (chat) owner = ownerOfChat(inputs, chat);
        return work !== undefined || chat !== undefined;
      },
      parentOf,
    );
    return owner;
  };
}
