/*
 * Renders when a task runs on its own, as one card per place: each open project, plus one row
 * outside projects when the task has a schedule with a folder. The section works out the blocked
 * text once from the coworker and passes it down to the rows. Each row looks up its own schedule
 * and folder state through hooks keyed by task and place, then hands plain values and callbacks to
 * `ScheduleCard`. The card holds no state of its own: pausing, editing and removing go back out
 * through its callbacks.
 */
import { projectSchedule, type SchedulePlace } from "@mivo/shared/records/task-schedules";
import type { ProjectSchedule } from "@mivo/shared/records/trained-task";
import type { ReactNode } from "react";
import { folderLabel } from "../../coworkers/folder-label";
import { useI18n } from "../../i18n/use-i18n";
import type { RecordRow } from "../../stores/records";
import { Button } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { useListFocus } from "../../ui/list-focus";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import type { TaskItem } from "../coworker-tasks";
import { nextRunOf, useNextRuns } from "../next-runs";
import { askToSchedule, useTaskSchedule } from "../schedule-changes";
import { nextRunLabel, scheduleLabel } from "../schedule-text";
import { useScheduleBlockedText } from "./blocked-text";
import { ScheduleFolderErrorNote, useScheduleFolder } from "./folder-note";
import { useOpenProjects } from "./run-task";

interface ScheduleCardProps {
  /** Where the task runs. */
  readonly label: string;
  readonly schedule: ProjectSchedule | null;
  readonly note?: string | undefined;
  /** Why it will not run. */
  readonly blocked: string | null;
  /** It has no folder to run in, which `children` say. */
  readonly lacksFolder?: boolean;
  readonly onToggle: () => void;
  /** Missing where the time cannot be changed. */
  readonly onEdit?: (() => void) | undefined;
  readonly onRemove: () => void;
  readonly children?: ReactNode;
}

/**
 * Draws one place's schedule, or the offer to add one when `schedule` is null. Callers decide what
 * a click does; the card picks labels, icon and layout from `schedule`, `blocked` and
 * `lacksFolder`.
 */
export function ScheduleCard(props: ScheduleCardProps) {
  // What remains after the named props are the three callbacks, gathered in `on`. A prop added to
  // the interface but not named here would land in `on` as well.
  const { label, schedule, note, blocked, lacksFolder = false, children, ...on } = props;
  const i18n = useI18n();
  const { text } = i18n;
  // Called before any condition, as a hook must be, though the next run is shown just for a
  // schedule that can run.
  useNextRuns();
  // A card that is blocked or has no folder must not promise a next run. Its time is therefore
  // left out, while the schedule itself stays visible with its buttons.
  const runs = blocked === null && !lacksFolder;
  // Stays null or false when there is no schedule or it cannot run, and the paragraph below is
  // then not drawn.
  const next = schedule && runs && nextRunLabel(i18n, schedule, nextRunOf(schedule.cron), new Date());
  const toggleLabel = schedule?.paused ? "skills.detail.resume" : "skills.detail.pause";
  const editLabel = schedule ? "skills.schedule.changeTime" : "skills.schedule.add";
  // Built once but placed in one of two spots: under the text when a schedule exists, at the end
  // of the row when none does. Without a schedule, just the edit button can appear, and it too is
  // missing when `onEdit` is undefined.
  const buttons = (
    <div className={`flex max-w-full flex-wrap items-center gap-space-8 ${schedule ? "mt-space-8" : ""}`}>
      {schedule && (
        <Button variant="secondary" size="sm" track={toggleLabel} onClick={on.onToggle}>
          {text(toggleLabel)}
        </Button>
      )}
      {on.onEdit && (
        <Button variant="secondary" size="sm" track={editLabel} onClick={on.onEdit}>
          {text(editLabel)}
        </Button>
      )}
      {schedule && (
        <Button variant="ghost" size="sm" track="skills.schedule.remove" onClick={on.onRemove}>
          {text("skills.schedule.remove")}
        </Button>
      )}
    </div>
  );
  return (
    <li className="flex items-start gap-space-16 p-space-16">
      <div className="flex min-w-0 flex-1 gap-space-10">
        <span className="flex h-lh items-center text-secondary">
          <Icon name={schedule?.paused ? "pause" : "clock"} />
        </span>
        <div className="flex min-w-0 flex-1 flex-col gap-space-2 text-secondary text-small">
          <p className="wrap-anywhere font-semibold text-body text-primary">{label}</p>
          <p className="wrap-anywhere">
            {schedule ? scheduleLabel(i18n, schedule) : text("skills.schedule.none")}
          </p>
          {next && <p>{next}</p>}
          {note && <p className="text-pretty">{note}</p>}
          {schedule && !schedule.paused && blocked && <p className="text-pretty text-danger">{blocked}</p>}
          {children}
          {schedule && buttons}
        </div>
      </div>
      {!schedule && buttons}
    </li>
  );
}

interface ScheduleScopeRowProps {
  readonly item: TaskItem;
  readonly blocked: string | null;
  /** Null: outside projects. */
  readonly project: RecordRow<"projects"> | null;
}

function ScheduleScopeRow({ item, blocked, project }: ScheduleScopeRowProps) {
  const { text } = useI18n();
  // Null is a real place here, meaning outside projects, and is passed to the hooks as such.
  const place: SchedulePlace = project?.id ?? null;
  const { schedule, canAskToChange, toggle, remove } = useTaskSchedule(item, place);
  const name = project?.value.name ?? "";
  // Its error feeds two things: `lacksFolder`, which hides the next run, and the note below, which
  // is drawn just when there is a schedule.
  const folder = useScheduleFolder(item.id, place, schedule?.folder);
  return (
    <ScheduleCard
      label={
        project
          ? text("skills.schedule.inProject", { project: name })
          : text("skills.schedule.personal", { folder: folderLabel(schedule?.folder ?? "") })
      }
      schedule={schedule}
      note={project && schedule ? text("skills.detail.scheduleNote", { project: name }) : undefined}
      blocked={blocked}
      lacksFolder={folder.error !== null}
      onToggle={() => void toggle()}
      onEdit={canAskToChange ? () => askToSchedule(item, place) : undefined}
      onRemove={() => void remove()}
    >
      {schedule && <ScheduleFolderErrorNote {...folder} />}
    </ScheduleCard>
  );
}

interface TaskScheduleSectionProps {
  readonly item: TaskItem;
  readonly coworker: RecordRow<"coworkers">;
}

/** When the task runs by itself, in each place where it can. */
export function TaskScheduleSection({ item, coworker }: TaskScheduleSectionProps) {
  const { text } = useI18n();
  const isScheduled = ({ id }: RecordRow<"projects">) => projectSchedule(item.task, id) !== null;
  // Puts projects with a schedule first. If `b` is scheduled and `a` is not, the result is 1 - 0 =
  // 1, so `b` goes ahead; ties give 0 and keep their order, since the sort is stable. `toSorted`
  // works on a copy and leaves the hook's array as it was.
  const projects = useOpenProjects().toSorted((a, b) => Number(isScheduled(b)) - Number(isScheduled(a)));
  const blocked = useScheduleBlockedText(coworker.value);
  // A defined `folder` marks a schedule outside projects. Without one the personal row is left
  // out, so that place is not offered for a new schedule here.
  const hasPersonal = item.task.schedules.some(({ folder }) => folder !== undefined);
  // With no open project the text says so; the list can still appear below it if a personal
  // schedule exists.
  const note = projects.length === 0 ? "skills.schedule.noProject" : "skills.schedule.perProject";
  return (
    <section ref={useListFocus()} className="flex flex-col gap-space-12">
      <h2 className="font-strong text-subheading">{text("project.channel.schedules")}</h2>
      <p className="text-pretty text-secondary text-small">{text(note, { agent: coworker.value.name })}</p>
      {(hasPersonal || projects.length > 0) && (
        <ul className={LIST_CARD_CLASSES}>
          {hasPersonal && <ScheduleScopeRow item={item} blocked={blocked} project={null} />}
          {projects.map((project) => (
            <ScheduleScopeRow key={project.id} item={item} blocked={blocked} project={project} />
          ))}
        </ul>
      )}
    </section>
  );
}
