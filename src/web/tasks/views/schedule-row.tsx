/*
 * Shows one schedule of a task with its time, its folder and the actions on it. The stored
 * schedule comes from useTaskSchedule, and schedulesNow turns it into what holds at present given
 * the open projects. That result decides which actions are offered, while the blocked text and the
 * folder check decide whether a next run is shown. Running is left to the parent through onRun;
 * pausing and removing go through the functions from useTaskSchedule.
 */
import { type SchedulePlace, schedulesNow } from "@mivo/shared/records/task-schedules";
import { folderLabel } from "../../coworkers/folder-label";
import { useI18n } from "../../i18n/use-i18n";
import { useCoworkers } from "../../stores/records";
import { Button, IconButton } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";
import { Icon } from "../../ui/icon";
import { useManageFailedDialog } from "../../ui/manage-failed";
import { DropdownMenu } from "../../ui/menu";
import type { MenuEntry } from "../../ui/menu-items";
import type { TaskItem } from "../coworker-tasks";
import { nextRunOf, useNextRuns } from "../next-runs";
import { askToSchedule, useTaskSchedule } from "../schedule-changes";
import { nextRunLabel, scheduleLabel } from "../schedule-text";
import { useScheduleBlockedText } from "./blocked-text";
import { ScheduleFolderErrorNote, useScheduleFolder } from "./folder-note";
import { useOpenProjects } from "./run-task";

interface TaskScheduleRowProps {
  readonly item: TaskItem;
  /** The project of the schedule; null for the one outside projects. */
  readonly place: SchedulePlace;
  /** Says in words when the task runs next, not only in the tooltip. */
  readonly showNext?: boolean;
  readonly onRun: (item: TaskItem) => void;
  /** The task cannot run just now. */
  readonly disabled?: boolean;
}

/**
 * Stands in for a coworker who is not found, because the hook for the blocked text has to be
 * called on every render.
 */
const NOBODY = { name: "", engine: null } as const;

/** When a task runs by itself in one place, and what can be done about it; nothing where it does not. */
export function TaskScheduleRow({ item, place, showNext = false, onRun, disabled }: TaskScheduleRowProps) {
  const i18n = useI18n();
  const { text } = i18n;
  const { name } = item;
  const { schedule: stored, canAskToChange, toggle, remove } = useTaskSchedule(item, place);
  const { ask, dialog } = useManageFailedDialog();
  const projects = useOpenProjects();
  // Nothing is taken from this hook here; the time itself is read with nextRunOf further down.
  useNextRuns();
  const coworkers = useCoworkers();
  const coworker = coworkers.find(({ id }) => id === item.task.coworker_id)?.value;
  const blocked = useScheduleBlockedText(coworker ?? NOBODY);
  // Takes the folder from the stored schedule, as this hook must run before it is known whether
  // there is a schedule to show.
  const workFolder = useScheduleFolder(item.id, place, stored?.folder);
  // Only projects that are not archived are passed in. Whether the result is the very same object
  // as the stored one matters below, so a copy made in between would make every schedule look put
  // away.
  const [schedule] = stored ? schedulesNow([stored], projects) : [];
  // Has to stay below all the hooks, since React needs the same ones on each render.
  if (!schedule) return null;
  /** Its project is put away; nothing but removing the schedule has an effect until that is back. */
  const rests = schedule !== stored;
  const { paused, folder } = schedule;
  // A reason from the runtime or an error in the folder is enough to hide the next run, in the
  // tooltip as well as in the text.
  const runs = blocked === null && workFolder.error === null;
  const next = runs ? nextRunLabel(i18n, schedule, nextRunOf(schedule.cron), new Date()) : null;
  // Offered only if canAskToChange is set and the project is not put away.
  const changeTime: MenuEntry = {
    label: text("skills.schedule.changeTime"),
    track: "skills.schedule.changeTime",
    onSelect: () => askToSchedule(item, place),
  };
  // Does not depend on `runs`: a blocked schedule or a folder error leaves this entry enabled.
  const runNow: MenuEntry = {
    label: text("skills.runNow"),
    track: "skills.runNow",
    disabled: disabled || rests,
    onSelect: () => onRun(item),
  };
  // The one entry that stays usable while the project is put away.
  const removeSchedule: MenuEntry = {
    label: text("skills.schedule.remove"),
    track: "skills.schedule.remove",
    tone: "danger",
    // Only opens the question; `remove` is handed over to run from the dialog, which is rendered
    // at the end of the row.
    onSelect: () =>
      ask({
        title: text("skills.schedule.removeConfirm.title", { task: name }),
        body: text("skills.schedule.removeConfirm.body"),
        confirm: text("skills.schedule.remove"),
        confirmTrack: "skills.schedule.remove",
        danger: true,
        run: remove,
      }),
  };
  // While the project is put away there is neither a pause nor a resume button. A paused schedule
  // hides the blocked text, but a folder error still shows.
  return (
    <div className="flex flex-col gap-space-4 text-secondary text-small">
      {folder !== undefined && (
        <p title={folder} className="truncate text-caption">
          {text("skills.schedule.personal", { folder: folderLabel(folder) })}
        </p>
      )}
      <div className="flex items-center gap-space-4">
        <p title={next ?? undefined} className="flex min-w-0 flex-1 gap-space-6">
          <span className="flex h-lh items-center">
            <Icon name="clock" size={14} />
          </span>
          <span className="wrap-anywhere min-w-0">
            {[scheduleLabel(i18n, schedule), ...(showNext && next !== null ? [next] : [])].join(" · ")}
          </span>
        </p>
        {rests ? null : paused ? (
          // Beside a button that runs the task now, the same icon would be a riddle.
          <Button
            variant="ghost"
            size="sm"
            label={text("skills.schedule.resumeLabel", { task: name })}
            track="skills.schedule.resumeLabel"
            onClick={() => void toggle()}
          >
            {text("skills.detail.resume")}
          </Button>
        ) : (
          <IconButton
            icon="pause"
            label={text("skills.schedule.pauseLabel", { task: name })}
            track="skills.schedule.pauseLabel"
            onClick={() => void toggle()}
          />
        )}
        <DropdownMenu
          track="skills.schedule.more"
          label={text("skills.schedule.more", { task: name })}
          variant="ghost"
          items={[...(canAskToChange && !rests ? [changeTime] : []), runNow, removeSchedule]}
        />
      </div>
      {blocked !== null && !paused && <AlertLine>{blocked}</AlertLine>}
      <ScheduleFolderErrorNote {...workFolder} />
      {dialog}
    </div>
  );
}
