import { taskTools } from "@mivo/shared/runtime/protocol/tools/tasks";
import { saveTrainedTask } from "../coworkers/save-task";
import { reconcileTasks } from "../coworkers/trained-tasks";
import { refuse } from "../refusal";
import { serveTools } from "./tool";

export const taskHandlers = serveTools(taskTools, {
  schedule_check: {
    description: "Whether a schedule can be read, and when it runs next on this computer",
    run: ({ cron }, { context }) => context.schedules.check(cron),
  },
  save_trained_task: {
    description:
      "Saves a task that you have learned, or its new version, so that you can do it again. With a schedule it also runs by itself",
    audience: "coworker",
    run: (request, { context, session }) =>
      saveTrainedTask(context, session ?? refuse("forbidden", "Only a coworker learns tasks"), request),
  },
  reconcile_trained_tasks: {
    description: "Bring a coworker's trained tasks in line with the skills in its folder",
    run: ({ trigger }, { context }) => reconcileTasks(context, trigger.coworker_id),
  },
});
