import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";
import type { I18n } from "../i18n/use-i18n";
import { onAppDataReset } from "../stores/lifecycle";
import { memoizeByObject } from "../stores/memo";
import { getHardLimits } from "../stores/records";
import { anyAncestor, type ParentOf } from "../stores/session-parents";
import { bumpTaskFilesRevision } from "./file-text";

// Sessions in which coworkers learn from a chat, beside the chats themselves.

export interface HelperWork {
  readonly coworkerId: string;
  readonly projectId: string | null;
  /** The title of the chat learnt from; empty for the chat of a scheduled task. */
  readonly chat: string;
  readonly chatId: string | null;
  /** The session turns a limit into its policy. */
  readonly compile?: true;
}

interface HelperRun {
  readonly coworkerId: string;
  readonly projectId: string | null;
  /** Names the chat or the scheduled task. */
  readonly source: string;
  /** ISO time. */
  readonly at: string;
  readonly sessionId: string;
}

export interface HelperRuns {
  /** By session, while it works. */
  readonly helpers: ReadonlyMap<string, HelperWork>;
  /** How many have ended. */
  readonly finished: number;
  /** The latest run on each piece of work. */
  readonly runs: ReadonlyMap<string, HelperRun>;
}

const NO_RUNS: HelperRuns = { helpers: new Map(), finished: 0, runs: new Map() };

export const helperRunsStore = createExternalStore(NO_RUNS);
const recorded = new Set<string>();

onAppDataReset(resetHelperRuns);

export const useHelperRuns = (): HelperRuns => useStore(helperRunsStore);

export interface HelperReview {
  readonly sessionId: string;
  readonly workId: string;
  readonly state: SessionState;
  readonly work: HelperWork;
  readonly run: HelperRun;
}

/** Takes up a helper's session, once. */
export function recordHelperRun({ sessionId, workId, state, work, run }: HelperReview): void {
  if (recorded.has(sessionId)) return;
  recorded.add(sessionId);
  const store = helperRunsStore.getSnapshot();
  const known = store.runs.get(workId);
  const isLater = !known || run.at > known.at;
  helperRunsStore.set({
    ...store,
    runs: isLater ? new Map(store.runs).set(workId, run) : store.runs,
    helpers: isOpenSessionState(state) ? new Map(store.helpers).set(sessionId, work) : store.helpers,
  });
}

export const isRecordedHelper = (sessionId: string): boolean => recorded.has(sessionId);

export function finishHelperRun(sessionId: string): void {
  const store = helperRunsStore.getSnapshot();
  const helpers = new Map(store.helpers);
  if (!helpers.delete(sessionId)) return;
  helperRunsStore.set({ ...store, helpers, finished: store.finished + 1 });
  bumpTaskFilesRevision();
}

export function resetHelperRuns(): void {
  recorded.clear();
  helperRunsStore.set(NO_RUNS);
}

export const isCompileSession = (sessionId: string): boolean =>
  recorded.has(sessionId) || getHardLimits().some(({ value }) => value.compile?.session_id === sessionId);

/** What the session does for a coworker beside its chats. */
export function helperWork(sessionId: string): HelperWork | undefined {
  return (
    helperRunsStore.getSnapshot().helpers.get(sessionId) ?? compileHelperChats(getHardLimits()).get(sessionId)
  );
}

/** The sessions that turn limits into their policies just now, with what they do. */
export const compileHelperChats = memoizeByObject(
  (limits: ReturnType<typeof getHardLimits>): ReadonlyMap<string, HelperWork> =>
    new Map(
      limits.flatMap(({ value: { compile, project_id: projectId, text } }) =>
        compile?.state === "working" && compile.session_id !== undefined
          ? [
              [
                compile.session_id,
                { coworkerId: compile.owner, projectId, chat: text, chatId: null, compile: true },
              ] as const,
            ]
          : [],
      ),
    ),
);

interface ChatLineage {
  readonly chatIds: Pick<ReadonlySet<string>, "has">;
  readonly runs: HelperRuns;
  readonly parentOf: ParentOf;
}

/** The chat for which a session works: itself, the one it learns from, or the next one up. */
export function rootChatOf(sessionId: string, { chatIds, runs, parentOf }: ChatLineage): string | null {
  if (chatIds.has(sessionId)) return sessionId;
  const learnsFrom = runs.helpers.get(sessionId)?.chatId;
  if (learnsFrom && chatIds.has(learnsFrom)) return learnsFrom;
  let root: string | null = null;
  anyAncestor(
    sessionId,
    (id) => {
      if (chatIds.has(id)) root = id;
      return root !== null;
    },
    parentOf,
  );
  return root;
}

export function helperChatTitle(
  { helpers }: HelperRuns,
  sessionId: string,
  coworkers: readonly { readonly id: string; readonly name: string }[],
  text: I18n["text"],
): string | null {
  const work = helpers.get(sessionId);
  const agent = coworkers.find(({ id }) => id === work?.coworkerId)?.name;
  if (!work || agent === undefined) return null;
  return work.chat === ""
    ? text("needsYou.item.learningFromScheduledRun", { agent })
    : text("needsYou.item.learningFrom", { agent, chat: work.chat });
}
