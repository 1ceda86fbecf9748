import type { Chat } from "@mivo/shared/records/chat";
import type { ProjectSchedule, TrainedTask } from "@mivo/shared/records/trained-task";
import type { I18n } from "../i18n/use-i18n";

// When a trained task runs, as lists say it.

type Texts = Pick<I18n, "text" | "formatTime" | "formatDate" | "formatWeekday">;
type Schedule = Pick<ProjectSchedule, "label" | "paused">;

export const scheduleLabel = ({ text }: Pick<I18n, "text">, { label, paused }: Schedule): string =>
  paused ? text("skills.schedule.paused", { schedule: label }) : label;

/** Null for a schedule that is paused, and while nobody knows when it runs next. */
export function nextRunLabel(
  { text, formatTime, formatDate, formatWeekday }: Texts,
  { paused }: Schedule,
  nextRun: Date | null,
  now: Date,
): string | null {
  if (paused || nextRun === null) return null;
  const time = formatTime(nextRun);
  const days = calendarDay(nextRun) - calendarDay(now);
  if (days === 0) return text("skills.schedule.nextToday", { time });
  if (days === 1) return text("skills.schedule.nextTomorrow", { time });
  const day = days < 7 ? formatWeekday(nextRun) : formatDate(nextRun);
  return text("skills.schedule.nextLater", { day, time });
}

/** The days of the person's own calendar, which are not all of one length, counted up. */
const calendarDay = (date: Date): number =>
  Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / 86_400_000;

export function scheduleWithNextRun(
  i18n: Texts,
  schedule: Schedule,
  nextRun: Date | null,
  now: Date,
): string {
  const next = nextRunLabel(i18n, schedule, nextRun, now);
  return [scheduleLabel(i18n, schedule), ...(next === null ? [] : [next])].join(" · ");
}

/** The schedule that started a chat, if the task still has it. */
export function chatSchedule(
  chat: Pick<Chat, "scheduled_for" | "project_id">,
  task: Pick<TrainedTask, "schedules"> | undefined,
): ProjectSchedule | null {
  if (chat.scheduled_for === null) return null;
  const isOfPlace = ({ folder, project_id }: ProjectSchedule) =>
    chat.project_id === null ? folder !== undefined : folder === undefined && project_id === chat.project_id;
  return task?.schedules.find(isOfPlace) ?? null;
}
