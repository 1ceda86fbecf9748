import {
  chatSource,
  isScheduledSource,
  LEARNED_FILE,
  type LearnedChange,
  parseLearnedChanges,
  scheduledSource,
} from "@mivo/shared/coworkers/learned";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { useEffect, useMemo } from "react";
import { shownChatTitle } from "../stores/chat-title";
import { memoizeByObject } from "../stores/memo";
import { findChat, getChats, type RecordRow, subscribeChats, useChats } from "../stores/records";
import {
  getSessionStatus,
  getSessions,
  subscribeSessionList,
  subscribeSessionStatuses,
} from "../stores/sessions";
import { useFileText } from "./file-text";
import {
  finishHelperRun,
  type HelperReview,
  helperRunsStore,
  isRecordedHelper,
  recordHelperRun,
  resetHelperRuns,
  useHelperRuns,
} from "./helper-runs";

// Coworkers learn from finished work in sessions of their own, which the Runtime starts. The page follows them, and
// reads the list that each coworker keeps of what it learned.

// Following the sessions

const REVIEW_RUN_OFFSET_MS = 60_000;

const chatsById = memoizeByObject(
  (chats: readonly RecordRow<"chats">[]) => new Map(chats.map(({ id, value }) => [id, value])),
);
const learningSessions = memoizeByObject((sessions: readonly SessionListEntry[]) =>
  sessions.filter(({ learns_from }) => learns_from),
);

interface LearningInput {
  readonly chats: readonly RecordRow<"chats">[];
  readonly listed: readonly SessionListEntry[];
  readonly statuses: { get(id: string): { readonly state: SessionState } | undefined };
  /** Sessions that were found before. */
  readonly known?: (sessionId: string) => boolean;
}

/** The sessions in which coworkers learn from a chat. */
export function findLearningReviews({
  chats,
  listed,
  statuses,
  known = () => false,
}: LearningInput): readonly HelperReview[] {
  const candidates = learningSessions(listed).filter(({ session_id }) => !known(session_id));
  if (candidates.length === 0) return [];
  const byId = chatsById(chats);
  return candidates.flatMap((entry): readonly HelperReview[] => {
    const { session_id: sessionId, learns_from: workId, created_at } = entry;
    const chat = byId.get(workId ?? "");
    if (!workId || !chat) return [];
    const { coworker_id: coworkerId, project_id: projectId, title, trained_task_id } = chat;
    const isScheduled = trained_task_id !== null;
    return [
      {
        sessionId,
        workId,
        state: statuses.get(sessionId)?.state ?? entry.state,
        work: { coworkerId, projectId, chat: isScheduled ? "" : title, chatId: workId },
        run: {
          coworkerId,
          projectId,
          sessionId,
          source: isScheduled ? scheduledSource(workId) : chatSource(workId),
          at: new Date(created_at - REVIEW_RUN_OFFSET_MS).toISOString(),
        },
      },
    ];
  });
}

const ENDED_HELPER_STATES: ReadonlySet<SessionState | undefined> = new Set([
  "cancelled",
  "failed",
  "dead",
  "detached",
]);

function followLearningReviews(): () => void {
  const take = () => {
    const found = findLearningReviews({
      chats: getChats(),
      listed: getSessions(),
      statuses: { get: getSessionStatus },
      known: isRecordedHelper,
    });
    found.forEach(recordHelperRun);
  };
  take();
  const stops = [
    subscribeChats(take),
    subscribeSessionList(take),
    subscribeSessionStatuses((ids) => {
      const { helpers } = helperRunsStore.getSnapshot();
      for (const id of ids)
        if (helpers.has(id) && ENDED_HELPER_STATES.has(getSessionStatus(id)?.state)) finishHelperRun(id);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
    resetHelperRuns();
  };
}

/** Keeps track of the coworkers that learn just now; once for the whole page. */
export const useLearningReviewTracker = (): void => useEffect(followLearningReviews, []);

// What was learned

export interface LearnedItem extends Pick<LearnedChange, "kind" | "text"> {
  /** Null for the run of a schedule, missing where the chat is gone. */
  readonly chat: { readonly id: string; readonly title: string } | null | undefined;
  readonly at: Date;
}

/** The newest first; of those from the same moment, the one further down in the file. */
export function learnedItems(
  changes: readonly LearnedChange[],
  chatBySession: (
    id: string,
  ) => { readonly id: string; readonly value: { readonly title: string } } | undefined,
): readonly LearnedItem[] {
  const items = changes.map(({ kind, text, source, at }): LearnedItem => {
    const chat = isScheduledSource(source) ? null : chatBySession(source.slice(chatSource("").length));
    return {
      kind,
      text,
      chat: chat && { id: chat.id, title: shownChatTitle(chat.value.title) },
      at: new Date(at),
    };
  });
  return items.reverse().sort((a, b) => b.at.getTime() - a.at.getTime());
}

interface LearnedItems {
  /** Missing while they are read, and where that failed. */
  readonly rows: readonly LearnedItem[] | undefined;
  readonly failed: boolean;
  readonly retry: () => void;
}

/** What the coworker with this AGENTS.md has learned; read again whenever it has learned more. */
export function useLearnedItems(file: string): LearnedItems {
  const path = file.replace(/AGENTS\.md$/, LEARNED_FILE);
  const { text, failed, retry } = useFileText(path, useHelperRuns());
  const chats = useChats();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the chats are looked up in their store
  const rows = useMemo(
    () => (text === undefined ? undefined : learnedItems(parseLearnedChanges(text), findChat)),
    [text, chats],
  );
  return { rows: failed ? undefined : rows, failed, retry };
}
