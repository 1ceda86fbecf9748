import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { defineTools, type ToolOutput } from "./define";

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
