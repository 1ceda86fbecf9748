import type { Chat } from "@mivo/shared/records/chat";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import { type HelperRuns, type HelperWork, helperChatTitle } from "../coworkers/helper-runs";
import type { ProposalGroup } from "../coworkers/open-proposals";
import type { I18n } from "../i18n/use-i18n";
import type { LimitRemovalApproval } from "../limits/removal-approvals";
import { anyAncestor, type ParentOf } from "../stores/session-parents";
import {
  approvalCount,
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

/** Proposals of a coworker that wait for the person. */
export interface ProposalRow {
  readonly chatId: string;
  readonly chat: Chat;
  readonly group: ProposalGroup;
  /** The session in which the chat goes on. */
  readonly sessionId: string;
}

/** The board without the threads of the projects. */
export interface BoardCore {
  /** The oldest first. */
  readonly approvals: readonly NeedsYouApproval[];
  readonly proposals: readonly ProposalRow[];
  readonly todos: readonly TodoRow[];
  /** Also those that are put away. */
  readonly projects: readonly Named[];
  readonly coworkers: readonly TreeCoworker[];
  readonly chats: readonly ChatRow[];
  /** By chat: what helpers do for it just now. */
  readonly helpers: Readonly<Record<string, readonly HelperTask[]>>;
  /** By chat: what they ask, also what their coworker may still answer. */
  readonly helperPermissions: Readonly<Record<string, readonly HelperPermission[]>>;
  readonly model: ChatTree & {
    /** Approvals, to-dos and proposals. */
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
  readonly proposals: readonly ProposalRow[];
  readonly removals: readonly LimitRemovalApproval[];
  readonly todos: readonly TodoRow[];
}

interface BuiltBoard {
  readonly core: BoardCore;
  /** When a helper's request that is held back is due. */
  readonly nextDue: number | null;
}

export function buildNeedsYouBoard(inputs: BoardInputs): BuiltBoard {
  const { projects, coworkers, arrangement, chats, todos, runs, parentOf, factsOf } = inputs;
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
  const proposals = inputs.proposals.filter(({ chatId }) => arrangement.chatIds.has(chatId));

  const pending = new Map(pendingByChat(approvals, runs.helpers));
  for (const { chatId } of proposals) pending.set(chatId, (pending.get(chatId) ?? 0) + 1);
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
  const needsYouCount = approvalCount(approvals) + todos.length + proposals.length;
  return {
    core: {
      approvals,
      proposals,
      todos,
      projects,
      coworkers,
      chats: [...chats.values()],
      helpers: Object.fromEntries(helpers),
      helperPermissions: helperPermissionsByChat(waiting),
      model: { ...tree, needsYouCount },
    },
    nextDue,
  };
}

/** Tells whom a session works for; null where nobody is left, or the chat is put away. */
function requestOwners(inputs: BoardInputs): (sessionId: string) => RequestOwner | null {
  const { coworkers, shownProjects, arrangement, runs, compiling, parentOf, text } = inputs;
  const nameIn = (named: readonly Named[], id: string) => named.find((each) => each.id === id)?.name;

  function ofChat(chat: ChatRecordRow): RequestOwner | null {
    const { id, projectId, place, coworkerId, activeSessionId, title, task } = chat;
    const agent = nameIn(coworkers, coworkerId);
    const project = projectId === null ? place : nameIn(shownProjects, projectId);
    if (!arrangement.chatIds.has(id) || agent === undefined || project === undefined) return null;
    const scheduled = task === "scheduled";
    return { chatId: id, activeSessionId, agent, project: project ?? "", chat: title, scheduled };
  }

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
        else if (chat) owner = ofChat(chat);
        return work !== undefined || chat !== undefined;
      },
      parentOf,
    );
    return owner;
  };
}
