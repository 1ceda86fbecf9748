/*
 * Shows schedule cards, task rows, quick starts and a saved task with fixed data. The schedules
 * are variations on MONDAYS, and the same two tasks feed the list, the quick starts and the saved
 * card. Handlers do nothing, so no click changes a sample.
 */
import type { ProjectSchedule } from "@mivo/shared/records/trained-task";
import type { TaskItem } from "../tasks/coworker-tasks";
import { SavedTaskCard } from "../tasks/views/saved-task-card";
import { ScheduleCard } from "../tasks/views/schedule-section";
import { TaskListRow, TaskQuickStarts } from "../tasks/views/task-rows";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { Section, Specimens } from "./specimens";

/**
 * The cron line reads minute 0, hour 9, any day of the month, any month, Monday. The label says
 * the same in words and nothing here derives one from the other, so change them together.
 */
const MONDAYS: ProjectSchedule = {
  cron: "0 9 * * 1",
  label: "Every Monday at 9:00 AM",
  paused: false,
  project_id: "shop",
  last_run_at: null,
};

/**
 * The id serves as the skill too. Without "as const" the version would widen from 1 to number.
 */
const task = (id: string, name: string, description: string | null, schedules: ProjectSchedule[]) => ({
  id,
  name,
  description,
  steps: [],
  task: {
    version: 1 as const,
    organization_id: null,
    user_id: null,
    coworker_id: "ada",
    project_id: null,
    skill: id,
    schedules,
  },
});
/**
 * The two lie at opposite ends: one has a description and two schedules, the second of them
 * paused, and the other has neither. The first must stay the fuller one, since the saved card
 * takes only that.
 */
const ITEMS: readonly TaskItem[] = [
  task("weekly-report", "Weekly report", "Sums up the week's orders, with what changed since the last one.", [
    MONDAYS,
    { ...MONDAYS, project_id: "garden", paused: true },
  ]),
  task("water", "Water the plants", null, []),
];

const nothing = () => {};
const BLOCKED = "Ada’s schedule won’t run until Claude is ready: Log in to this AI app first.";

/**
 * The four schedule cards go through the cases in turn: active, active but blocked, paused and
 * blocked, and no schedule at all while blocked.
 */
export function TaskSpecimens() {
  // Spread over each card, so all of them get the same three handlers.
  const change = { onToggle: nothing, onEdit: nothing, onRemove: nothing };
  return (
    <Section title="Tasks">
      <Specimens name="Schedules">
        <ul className={`${LIST_CARD_CLASSES} w-measure-narrow max-w-full`}>
          <ScheduleCard label="In Shop" schedule={MONDAYS} blocked={null} {...change} />
          <ScheduleCard label="In Garden" schedule={MONDAYS} blocked={BLOCKED} {...change} />
          <ScheduleCard
            label="In Web site"
            schedule={{ ...MONDAYS, paused: true }}
            blocked={BLOCKED}
            {...change}
          />
          <ScheduleCard label="In Attic" schedule={null} blocked={BLOCKED} {...change} />
        </ul>
      </Specimens>
      <Specimens name="In a list">
        <ul className={`${LIST_CARD_CLASSES} w-measure-narrow max-w-full`}>
          {ITEMS.map((item) => (
            <TaskListRow key={item.id} item={item} />
          ))}
        </ul>
      </Specimens>
      <Specimens name="To begin with">
        <div className="w-measure-narrow max-w-full">
          <TaskQuickStarts items={ITEMS} onRun={nothing} />
        </div>
      </Specimens>
      <Specimens name="Saved in a chat">
        <div className="w-measure-narrow max-w-full">
          {ITEMS.slice(0, 1).map((item) => (
            <SavedTaskCard key={item.id} item={item} agent="Ada" onRemove={nothing} />
          ))}
        </div>
      </Specimens>
    </Section>
  );
}
