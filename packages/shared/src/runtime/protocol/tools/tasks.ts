import { z } from "zod";
import { ABSOLUTE_PATH, IdSchema, TrimmedTextSchema } from "../../../records/envelope";
import { RecurrenceSchema, SkillNameSchema } from "../../../records/trained-task";
import { defineTools, type ToolAnswer, type ToolInput, type ToolOutput } from "./define";
import { MAX_MESSAGE_LENGTH } from "./sessions";

/** The tasks that coworkers have learned, and when they run. */
export const taskTools = defineTools({
  /** Checks a schedule's cron text, and tells when it runs next. */
  schedule_check: {
    input: () => z.object({ cron: z.string().min(1).max(256) }),
    output: () =>
      z.discriminatedUnion("valid", [
        z.object({ valid: z.literal(true), next_run_at: z.iso.datetime({ offset: true }) }),
        z.object({ valid: z.literal(false), error: z.string() }),
      ]),
    timed: true,
  },
  /** Keeps a task that the coworker has learned, new or changed, and its schedule if it comes with one. */
  save_trained_task: {
    input: () =>
      z.object({
        skill: SkillNameSchema,
        name: TrimmedTextSchema.max(200),
        /** When to use it. */
        description: TrimmedTextSchema.max(4000),
        instructions: TrimmedTextSchema.max(MAX_MESSAGE_LENGTH),
        /** It applies in all of the coworker's work. */
        scope: z.literal("global").default("global"),
        /** All supporting files, as paths in the working folder. Left out, those of before stay. */
        files: z.array(z.string().min(1).max(1024)).max(1000).optional(),
        schedule: RecurrenceSchema.optional(),
        /** Where the schedule runs; left out, where the session works. */
        target: z
          .union([
            z.strictObject({ project_id: IdSchema }),
            z.strictObject({ folder: z.string().regex(ABSOLUTE_PATH) }),
          ])
          .optional(),
      }),
    output: () => z.object({ skill: z.string(), task_id: z.string(), scheduled: z.boolean() }),
  },
  /** Brings the records of a coworker's tasks in line with the skills in its folder. */
  reconcile_trained_tasks: {
    input: () =>
      z.object({
        trigger: z.strictObject({
          kind: z.enum(["task_panel_open", "profile_open"]),
          coworker_id: IdSchema,
        }),
      }),
    output: () => z.strictObject({ added: z.int().min(0), removed: z.int().min(0) }),
  },
});

export type SaveTaskRequest = ToolInput<typeof taskTools.save_trained_task>;
export type SavedTask = ToolAnswer<typeof taskTools.save_trained_task>;
export type ScheduleCheck = ToolOutput<typeof taskTools.schedule_check>;
