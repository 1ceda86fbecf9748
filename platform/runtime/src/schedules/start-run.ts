import type { SchedulePlace } from "@mivo/shared/records/task-schedules";
import type { ProjectSchedule } from "@mivo/shared/records/trained-task";
import { waitsForPerson } from "@mivo/shared/runtime/session-work";
import type { RuntimeContext } from "../context";
import { skillTitle } from "../coworkers/skill-folders";
import { startCoworkerChat } from "../coworkers/start-chat";
import { uuidFrom } from "../derived-id";
import { remakeOwnFolder } from "../folders/own-folders";
import type { KnownRecord } from "../records/records";

interface DueRun {
  readonly task: KnownRecord<"trained_tasks">;
  readonly place: SchedulePlace;
  readonly schedule: ProjectSchedule;
  readonly due: number;
  readonly scheduled_for: string;
  /** A clock that was ahead had a run begin for this time before it came; this one is told apart by it. */
  readonly again?: number;
  /** Notes down that the run has begun; false where it must not any more. */
  claim(): boolean;
}

/** Whoever looks at the clock sees another minute than the schedule names. */
const LATE_MS = 60_000;

/** Another run is not wanted any more, or has begun already. */
class Overtaken extends Error {}

/** Starts the chat in which a task runs. Refuses what any start refuses; then the run is still due. */
export async function startRun(context: RuntimeContext, run: DueRun, signal: AbortSignal): Promise<void> {
  const { directory, records, now } = context;
  const { task, place, schedule, due, scheduled_for, again, claim } = run;
  const { coworker_id, skill } = task.value;
  const project = records.read("projects", place ?? "")?.value;
  const isOpen = place === null || (project && !project.archived);
  if (!isOpen || !records.get("coworkers", coworker_id) || isAtWork(context, task.id, place)) return;
  if (schedule.folder !== undefined) remakeOwnFolder(directory, schedule.folder);

  const title = skillTitle(directory, coworker_id, skill);
  let isClaimed = false;
  const scheduled = {
    task_id: task.id,
    briefing: `This chat began by itself: your trained task "${title}" is due (${schedule.label}). Read its skill, ${skill}, and follow the steps. The person is probably not at the computer: do all that you can without asking, and end with a short report whose first line says what came of it.`,
    run: {
      scheduled_for,
      ran_late: now() - due >= LATE_MS,
      claim() {
        isClaimed = claim();
        if (!isClaimed) throw new Overtaken();
      },
    },
  };
  // The same time of the same schedule is the same chat, whatever became of the note that it began.
  const same = [task.id, place, due];
  const keyFor = (part: string) =>
    uuidFrom(JSON.stringify(again === undefined ? [...same, part] : [...same, part, again]));
  const thread_id = place === null ? null : keyFor("thread");
  try {
    await startCoworkerChat(
      context,
      {
        key: keyFor("chat"),
        coworker_id,
        project_id: place,
        thread_id,
        title,
        message: title,
        folder: schedule.folder,
        scheduled,
      },
      signal,
    );
    if (!isClaimed) claim();
  } catch (error) {
    if (!(error instanceof Overtaken)) throw error;
  }
}

/** Whether the last run there has not ended yet. One that waits for the person or has fallen silent
 * does not hold back the next. */
function isAtWork({ database, sessions }: RuntimeContext, task: string, place: SchedulePlace): boolean {
  const last = database
    .prepare<[string, SchedulePlace], { session: string; waits: string | null }>(
      `SELECT value_json ->> '$.active_session_id' AS session, value_json ->> '$.pending_first_message' AS waits
       FROM app_records WHERE collection = 'chats' AND value_json ->> '$.trained_task_id' = ?
         AND value_json ->> '$.scheduled_for' IS NOT NULL AND value_json ->> '$.project_id' IS ?
       ORDER BY id DESC LIMIT 1`,
    )
    .get(task, place);
  const status = last && sessions.status(last.session);
  if (!status) return false;
  return status.state === "running"
    ? !waitsForPerson(status)
    : status.state === "done" && last.waits !== null;
}
