import { readUpTo } from "@mivo/shared/records/read-mark";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { isLater, type Moment } from "@mivo/shared/runtime/protocol/events";
import { lastMoment, type SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { isRestartMessage } from "@mivo/shared/runtime/session-work";
import { folderLabel } from "../coworkers/folder-label";
import type { I18n } from "../i18n/use-i18n";
import { listedChatTitle } from "../stores/chat-title";
import type { ChatViewRow } from "../stores/chats-view";
import type { EventLog } from "../stores/event-log";
import { failureNoticeKey, sessionStatusDescriptor } from "../stores/session-status";
import { chatSchedule, scheduleWithNextRun } from "../tasks/schedule-text";
import type { ChatRecordRow, ChatRow } from "./chat-tree";
import { digestOf, isNews, isSilentAt, latestOf } from "./session-digest";

interface ChatRowSources {
  readonly i18n: I18n;
  readonly taskOf: (id: string) => TrainedTask | undefined;
  readonly nextRunOf: (cron: string) => Date | null;
  readonly now: Date;
}

export function chatRowOf({ id, value }: ChatViewRow, sources: ChatRowSources): ChatRecordRow {
  const { i18n, taskOf, nextRunOf, now } = sources;
  // A chat about changing a coworker concerns the person alone, wherever it was begun.
  const isChange = value.training === "change";
  const schedule = chatSchedule(
    value,
    value.trained_task_id === null ? undefined : taskOf(value.trained_task_id),
  );
  return {
    id,
    threadId: value.thread_id,
    activeSessionId: value.active_session_id,
    coworkerId: value.coworker_id,
    projectId: isChange ? null : value.project_id,
    archived: value.archived,
    title: listedChatTitle(value, i18n.text),
    place: value.folder === undefined ? null : folderLabel(value.folder),
    pinnedAt: value.pinned_at ?? null,
    startedForTeammate: value.started_by_message_id !== null,
    task: value.scheduled_for !== null ? "scheduled" : value.trained_task_id !== null ? "manual" : null,
    schedule: schedule && scheduleWithNextRun(i18n, schedule, nextRunOf(schedule.cron), now),
    ranAt: value.scheduled_for === null ? null : Date.parse(value.scheduled_for),
  };
}

interface ChatNewsSources {
  readonly statusOf: (sessionId: string) => SessionStatus | undefined;
  readonly logOf: (sessionId: string) => EventLog;
  /** Failures of which nobody will learn more. */
  readonly failedReads: ReadonlySet<string>;
  readonly watched: string | null;
}

interface ChatNews extends Pick<ChatRow, "unread" | "unreadSessionIds" | "badge"> {
  /** Names a failure whose events have to be read first; else "". */
  readonly failure: string;
}

const NO_SESSIONS: readonly string[] = [];

export function chatNews({ id, value }: ChatViewRow, sources: ChatNewsSources): ChatNews {
  const { statusOf, logOf, failedReads, watched } = sources;
  const { active_session_id: activeId, session_ids, archived, project_id } = value;
  const read = readUpTo(value);
  const isPersonal = project_id === null;
  const isNew = (moment: Moment | null) => read !== null && moment !== null && isLater(moment, read);
  const unreadSessionIds = isPersonal
    ? session_ids.filter((sessionId) => {
        const status = statusOf(sessionId);
        return status !== undefined && isNew(lastMoment(status)) && isOpenSessionState(status.state);
      })
    : NO_SESSIONS;
  const status = statusOf(activeId);
  const log = logOf(activeId);
  const failure = status && !archived ? failureNoticeKey(status, log) : "";
  const isBeingRead = failure !== "" && !failedReads.has(failure);
  const byRestart = failure === "" && isRestartMessage(digestOf(activeId, log).lastError);
  const badge =
    status && sessionStatusDescriptor(status.state, false, archived, byRestart, status.unfinished);
  return {
    unread: isPersonal && watched !== id && isNew(latestNews(value, sources)),
    unreadSessionIds: unreadSessionIds.length > 0 ? unreadSessionIds : NO_SESSIONS,
    badge: badge && !isBeingRead ? badge : null,
    failure,
  };
}

/** When something last happened that the person did not do themselves; null for a chat of a project. */
function latestNews(
  { project_id, session_ids }: Pick<ChatViewRow["value"], "project_id" | "session_ids">,
  { statusOf, logOf }: Pick<ChatNewsSources, "statusOf" | "logOf">,
): Moment | null {
  if (project_id !== null) return null;
  const moments = session_ids.flatMap((sessionId) => {
    const log = logOf(sessionId);
    const status = statusOf(sessionId);
    const told = status ? lastMoment(status) : null;
    return [digestOf(sessionId, log).news, told && !isSilentAt(log, told, isNews) ? told : null];
  });
  return latestOf(moments);
}
