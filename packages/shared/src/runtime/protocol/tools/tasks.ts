import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { defineTools, type ToolOutput } from "./define";

const LateRunSchema = z.object({
  task_id: IdSchema,
  /** What the task is called. */
  title: z.string(),
  /** Null for a run outside projects. */
  project_id: IdSchema.nullable(),
  scheduled_for: z.iso.datetime({ offset: true }),
});
export type LateRun = Readonly<z.infer<typeof LateRunSchema>>;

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
  /** The runs that could not begin when they were due, and are tried again until they can. */
  late_runs: {
    input: () => z.object({}),
    output: () => z.object({ runs: z.array(LateRunSchema) }),
    retryableRead: true,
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

export type ScheduleCheck = ToolOutput<typeof taskTools.schedule_check>;
