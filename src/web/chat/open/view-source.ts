import type { Chat } from "@mivo/shared/records/chat";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useCallback, useMemo, useState } from "react";
import { projectFolderLabel } from "../../coworkers/folder-label";
import { aiAppName } from "../../engines/apps/names";
import { useStoreSelector } from "../../hooks/use-store";
import { shownChatTitle } from "../../stores/chat-title";
import type { ContinuationHistory } from "../../stores/continuation-history";
import { EMPTY_LOG, type EventLog } from "../../stores/event-log";
import {
  chatsStore,
  coworkersStore,
  getProjects,
  projectsStore,
  type RecordRow,
  useChatValue,
} from "../../stores/records";
import type { OutgoingEntry } from "../../stores/send-queue";
import { useSessionLogs } from "../../stores/session-events";
import { useHistory } from "../../stores/session-history";
import { anyAncestor, parentOfSession } from "../../stores/session-parents";
import { findSession, sessionListStore, useStatusesOf } from "../../stores/sessions";
import type { EngineSwitch, TranscriptSegment } from "../transcript/model/model";
import { type ChatSession, type JoinedSegments, segmentJoiner } from "./segments";

/** What a chat's screen shows, from records, sessions and send queue. */
export interface ChatViewSource {
  readonly title: string;
  /** The coworker's name. */
  readonly agent: string;
  /** The name of the project or folder; empty for a folder that was made for the chat. */
  readonly project: string;
  /** The AI app of the active session; empty until it is known. */
  readonly harness: string;
  /** Nobody can write here: it or its project was put away, or its coworker was removed. */
  readonly archived: boolean;
  /** Of the active session. */
  readonly status: SessionStatus | null;
  readonly events: EventLog;
  /** Only for chats of several sessions. */
  readonly segments?: readonly TranscriptSegment[];
  readonly outgoing: readonly OutgoingEntry[];
  /** No more messages can be queued. */
  readonly full: boolean;
}

type ChatFields = Pick<
  Chat,
  "title" | "active_session_id" | "session_ids" | "coworker_id" | "coworker_name" | "project_id" | "folder"
>;

/** The coworker has been removed. Nobody else can answer here, not even in a thread that they led. */
export const isDeserted = ({ coworker_name }: Pick<Chat, "coworker_name">): boolean =>
  coworker_name !== undefined;

interface ChatViewParts {
  readonly chatId: string;
  /** Missing for a session that is no chat, such as a helper's. */
  readonly chat: ChatFields | undefined;
  readonly coworkerName: string | undefined;
  readonly projectName: string | undefined;
  readonly archived: boolean;
  readonly statuses: readonly (SessionStatus | undefined)[];
  readonly logs: readonly EventLog[];
  readonly history: ContinuationHistory | undefined;
  readonly outgoing: readonly OutgoingEntry[];
  readonly full: boolean;
}

/** The sessions that carried a chat. */
export const chatSessionIds = (
  chat: Pick<Chat, "session_ids"> | null | undefined,
  id: string,
): readonly string[] => chat?.session_ids ?? [id];

export function chatViewSource(
  parts: ChatViewParts,
  joinSegments: (sessions: readonly ChatSession[]) => JoinedSegments,
): ChatViewSource {
  const { chatId, chat, statuses, logs, outgoing, full, archived } = parts;
  const sessionIds = chatSessionIds(chat, chatId);
  const activeId = chat?.active_session_id ?? chatId;
  const status = statuses[sessionIds.indexOf(activeId)] ?? null;
  const harness = status?.harness ?? findSession(activeId)?.harness ?? "";
  const joined = sessionIds.length > 1 ? joinSegments(chatSessions(parts, sessionIds)) : null;
  return {
    title: shownChatTitle(chat?.title ?? ""),
    agent: parts.coworkerName ?? aiAppName(harness),
    project: parts.projectName ?? projectFolderLabel(chat?.folder ?? ""),
    harness,
    archived,
    status,
    ...(joined ?? { events: logs[0] ?? EMPTY_LOG }),
    outgoing,
    full,
  };
}

function chatSessions(
  { chat, statuses, logs, history }: ChatViewParts,
  sessionIds: readonly string[],
): readonly ChatSession[] {
  const present = statuses[sessionIds.indexOf(chat?.active_session_id ?? "")]?.cwd;
  return sessionIds.map((sessionId, index) => ({
    sessionId,
    harness: statuses[index]?.harness ?? "",
    log: logs[index] ?? EMPTY_LOG,
    isActive: sessionId === chat?.active_session_id,
    place: earlierPlace(statuses[index]?.cwd, present),
    part: history?.segments.find(({ session_id }) => session_id === sessionId),
    switch:
      index === 0
        ? undefined
        : switchBetween(
            history,
            sessionIds[index - 1] ?? "",
            sessionId,
            statuses[index - 1],
            statuses[index]?.cwd,
          ),
  }));
}

/** What was done before a chat moved was done in its old folder. */
function earlierPlace(cwd: string | undefined, present: string | undefined) {
  if (cwd === undefined || present === undefined || cwd === present) return undefined;
  const project = getProjects().find(({ value }) => value.folder === cwd)?.value.name;
  return { cwd, project: project ?? projectFolderLabel(cwd) };
}

function switchBetween(
  history: ContinuationHistory | undefined,
  from: string,
  to: string,
  source: SessionStatus | undefined,
  folder: string | undefined,
): EngineSwitch | undefined {
  const move = history?.operations.find(
    ({ session_id, target_session_id, target_committed, phase }) =>
      session_id === from && target_session_id === to && target_committed && phase === "complete",
  );
  if (!move?.selected) return undefined;
  const { harness } = move.selected;
  const sourceHarness = source?.harness ?? findSession(from)?.harness ?? "";
  const hasNewFolder = source !== undefined && folder !== undefined && source.cwd !== folder;
  return {
    sessionId: from,
    requestId: move.request_id,
    engine: aiAppName(harness),
    sourceEngine: aiAppName(sourceHarness),
    reason: move.app_removed ? "removed" : move.reason,
    ...(hasNewFolder && harness === sourceHarness && { forFolder: true as const }),
  };
}

const chatFields = ({
  title,
  active_session_id,
  session_ids,
  coworker_id,
  coworker_name,
  project_id,
  folder,
}: Chat): ChatFields => ({
  title,
  active_session_id,
  session_ids,
  coworker_id,
  project_id,
  ...(coworker_name !== undefined && { coworker_name }),
  ...(folder !== undefined && { folder }),
});

/**
 * What the chat's screen shows. It is drawn again when something of this chat changes, not with the events of other
 * chats. `staged` stands for it in a preview.
 */
export function useChatModel(
  chatId: string,
  queue: { readonly messages: readonly OutgoingEntry[]; readonly full: boolean },
  staged: ChatViewSource | null = null,
): ChatViewSource {
  const chat = useChatValue(chatId, chatFields);
  const sessionIds = chatSessionIds(chat, chatId);
  const statuses = useStatusesOf(sessionIds);
  const logs = useSessionLogs(sessionIds);
  const history = useHistory(chatId);
  const coworkerName = useStoreSelector(
    coworkersStore,
    (rows) => nameOf(rows, chat?.coworker_id) ?? chat?.coworker_name,
  );
  const projectName = useStoreSelector(projectsStore, (rows) => nameOf(rows, chat?.project_id));
  const isPutAway = useIsArchived(chatId);
  const isProjectPutAway = useArchivedProject(chat?.project_id) !== null;
  const archived = useChatValue(chatId, isDeserted) || isPutAway || isProjectPutAway;
  const [joinSegments] = useState(segmentJoiner);
  const { messages: outgoing, full } = queue;
  const source = useMemo(
    () =>
      chatViewSource(
        { chatId, chat, coworkerName, projectName, archived, statuses, logs, history, outgoing, full },
        joinSegments,
      ),
    [
      chatId,
      chat,
      coworkerName,
      projectName,
      archived,
      statuses,
      logs,
      history,
      outgoing,
      full,
      joinSegments,
    ],
  );
  return staged ?? source;
}

const nameOf = (
  rows: readonly { readonly id: string; readonly value: { readonly name: string } }[],
  id: string | null | undefined,
): string | undefined => rows.find((row) => row.id === id)?.value.name;

/** The project of that id, if nobody works there any more: in an archived one the Runtime takes no message. */
export function useArchivedProject(id: string | null | undefined): RecordRow<"projects"> | null {
  const project = useStoreSelector(projectsStore, (rows) => rows.find((row) => row.id === id));
  return project?.value.archived ? project : null;
}

/** A chat is archived with the chat that it works for. */
function useIsArchived(chatId: string): boolean {
  const archived = useStoreSelector(chatsStore, archivedIds);
  const selectLineage = useCallback(() => {
    const lineage: string[] = [];
    anyAncestor(chatId, (id) => lineage.push(id) === 0, parentOfSession);
    return lineage;
  }, [chatId]);
  const lineage = useStoreSelector(sessionListStore, selectLineage);
  return lineage.some((id) => archived.includes(id));
}

const archivedIds = (chats: readonly { readonly id: string; readonly value: Pick<Chat, "archived"> }[]) =>
  chats.filter(({ value }) => value.archived).map(({ id }) => id);
