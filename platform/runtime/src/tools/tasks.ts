import { taskTools } from "@mivo/shared/runtime/protocol/tools/tasks";
import { reconcileTasks } from "../coworkers/trained-tasks";
import { serveTools } from "./tool";

export const taskHandlers = serveTools(taskTools, {
  schedule_check: {
    description: "Whether a schedule can be read, and when it runs next on this computer",
    run: ({ cron }, { context }) => context.schedules.check(cron),
  },
  late_runs: {
    description: "Scheduled runs that are due and could not begin yet",
    run: (_, { context }) => ({ runs: [...context.schedules.late()] }),
  },
  reconcile_trained_tasks: {
    description: "Bring a coworker's trained tasks in line with the skills in its folder",
    run: ({ trigger }, { context }) => reconcileTasks(context, trigger.coworker_id),
  },
});
