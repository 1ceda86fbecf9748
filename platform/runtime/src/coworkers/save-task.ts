/*
 * Saves a task that a coworker has learned in a chat. The call is checked first: who asks, where
 * the task is to run, its schedule and its files. Then the skill is written to the coworker's
 * folder, and one transaction writes the task's record and the note in the chat. Saving the same
 * skill again updates the known task instead of adding another.
 */
import { randomUUID } from "node:crypto";
import { appScopeOfRecord } from "@mivo/shared/records/owner-scope";
import { projectSchedule, replaceProjectSchedule } from "@mivo/shared/records/task-schedules";
import type { TrainedTask } from "@mivo/shared/records/trained-task";
import type { SavedTask, SaveTaskRequest } from "@mivo/shared/runtime/protocol/tools/coworkers";
import type { RuntimeContext } from "../context";
import { isWithin } from "../folders/work-folders";
import { realPath } from "../permissions/real-path";
import { refuse } from "../refusal";
import { newSchedule, placeOfSession, type SchedulingPlace } from "./schedule-requests";
import { readSupportingFiles, writeSkill } from "./skill-folders";

/** Keeps what a coworker has learned: the skill in its folder, and the task that the person sees, with its schedule. */
export async function saveTrainedTask(
  context: RuntimeContext,
  session: string,
  request: SaveTaskRequest,
): Promise<SavedTask> {
  const { directory, database, records, sessions } = context;
  const chat = sessions.placeOf(session);
  const workplace = sessions.status(session)?.cwd;
  // The three conditions cover a session without a chat, one without a working folder, and a chat
  // whose coworker is gone.
  if (!chat || workplace === undefined || !records.get("coworkers", chat.coworker_id))
    refuse("forbidden", "Only a coworker in a chat can learn tasks");
  const { organization_id, user_id, coworker_id, project_id } = chat;
  const { skill, name, files, schedule } = request;

  // Whatever is wrong with the call is found out before anything is written.
  const place = schedule ? targetOf(context, session, request.target) : null;
  // Without a schedule this is undefined and the check below passes. Only a cron expression found
  // invalid is refused.
  const checked = schedule && context.schedules.check(schedule.cron);
  if (checked?.valid === false) refuse("invalid_params", `schedule: ${checked.error}`, { field: "schedule" });
  const cwd = realPath(workplace);
  // Each file is put to the session's own rules as if the coworker called Read on it; a reason
  // other than null refuses the whole save.
  for (const file_path of files ?? []) {
    // What the coworker may not read must not reach it as a file of its task, either.
    const reason = await sessions.checkCall(session, { id: null, tool: "Read", input: { file_path }, cwd });
    if (reason !== null) refuse("forbidden", `files: ${file_path}: ${reason}`, { path: file_path });
  }
  const supporting = files ? readSupportingFiles(cwd, skill, files) : null;
  writeSkill(directory, coworker_id, request, supporting);

  // Finding the known task and writing it belong together: if another save of the same skill came
  // between, both could find none and make a task each.
  const save = database.transaction((): SavedTask => {
    const own = records.known("trained_tasks", { coworker_id }).filter(({ value }) => value.skill === skill);
    // A task without a project is preferred; otherwise the first of that skill is taken. Its id
    // and schedules are kept.
    const known = own.find(({ value }) => value.project_id === null) ?? own[0];
    const task_id = known?.id ?? randomUUID();
    // The project is cleared even on a task that had one. Where it runs is said by its schedules,
    // so a task once tied to "plans" can gain a schedule for another project too.
    const task: TrainedTask = {
      ...(known?.value ?? { version: 1, organization_id, user_id, coworker_id, skill, schedules: [] }),
      project_id: null,
    };
    // Puts the new schedule in for this place. Without one in the call, the schedules that the
    // task already has stay as they are.
    const scheduled =
      schedule && place
        ? replaceProjectSchedule(task, place.project_id, newSchedule(schedule, place, context.now()))
        : task;
    records.write("trained_tasks", task_id, scheduled);
    tellInChat(context, session, chat.id, task_id, known ? name : null);
    // True only if this call brought a schedule and the task now has one for that place; schedules
    // from before do not count.
    return {
      skill,
      task_id,
      scheduled: schedule !== undefined && projectSchedule(scheduled, place?.project_id ?? null) !== null,
    };
  });
  // Takes the write lock at the start, not at the first write, so the look for a known task
  // already happens under it.
  return save.immediate();

  function targetOf(
    { workFolders }: RuntimeContext,
    from: string,
    target: SaveTaskRequest["target"],
  ): SchedulingPlace {
    // Without a target the chat's own place is used; where that cannot be told, the coworker has
    // to name one.
    if (!target) {
      const here = placeOfSession(context, from, skill);
      return here ?? refuse("invalid_params", "target: say where the task runs", { field: "target" });
    }
    // A folder must be one that the person has allowed and must lie in no project that is still
    // active. Otherwise a task could run among a project's files without its limits.
    if ("folder" in target) {
      if (!workFolders.allows(target.folder, appScopeOfRecord({ organization_id, user_id })))
        refuse("cwd_not_allowed", "target: the person has not chosen this folder", { cwd: target.folder });
      // Work there goes by the limits of the project, which bind only what belongs to it.
      const owner = projectAt(context, target.folder);
      if (owner)
        refuse(
          "forbidden",
          `target: this folder belongs to the project ${owner.name}; give its project_id, ${owner.id}`,
          { field: "target" },
        );
      return { project_id: null, folder: target.folder };
    }
    const project = records.read("projects", target.project_id)?.value;
    const isOwn = project?.organization_id === organization_id && project.user_id === user_id;
    // The chat's own project passes without the test of ownership, since the coworker already
    // works there; another one must belong to the same person and organization.
    if (!isOwn && target.project_id !== project_id)
      refuse("invalid_params", "target: there is no such project", { field: "target" });
    return { project_id: target.project_id };
  }
}

interface ProjectFolder {
  readonly id: string;
  readonly name: string;
  readonly folder: string;
}

function projectAt({ database }: RuntimeContext, folder: string): ProjectFolder | undefined {
  // The wanted folder and each project's folder go through realPath, so both are compared in the
  // same form.
  const place = realPath(folder);
  // Archived projects are left out: SQLite reads a JSON true as 1, so false and a missing member
  // both count as active. With a project at /work/plans, the folder /work/plans/may is found to
  // belong to it.
  return database
    .prepare<[], ProjectFolder>(
      `SELECT id, value_json ->> '$.name' AS name, value_json ->> '$.folder' AS folder FROM app_records
       WHERE collection = 'projects' AND value_json IS NOT NULL AND value_json ->> '$.archived' IS NOT 1`,
    )
    .all()
    .find((project) => isWithin(realPath(project.folder), place));
}

/** Shows in the chat that a task was saved; `improved`: the name of one that was there before. */
function tellInChat(
  { records, sessions }: RuntimeContext,
  session_id: string,
  chatId: string,
  task_id: string,
  improved: string | null,
): void {
  // The last event so far fixes where in the conversation the note belongs.
  const after_seq = sessions.lastSeq(session_id);
  const position = { session_id, after_seq };
  // A new task is added to saved_tasks by its id, an improved one to history_events by its name.
  // Both lists are copied with the entry at the end, so earlier notes keep their order.
  records.change("chats", chatId, (chat) =>
    improved === null
      ? { ...chat, saved_tasks: [...chat.saved_tasks, { ...position, task_id }] }
      : {
          ...chat,
          history_events: [...chat.history_events, { ...position, kind: "improved_task", task: improved }],
        },
  );
}
