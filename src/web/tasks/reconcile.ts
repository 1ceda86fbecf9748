/*
 * Asks the Runtime to bring the trained task records in line with the skills folder, either
 * directly or from an effect when a view opens. If tasks came or went, the shared file revision is
 * bumped, so that views depending on it read the skill files again. The hooks wait until there is
 * a client and the tables they name are loaded.
 */
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { ToolInput } from "@mivo/shared/runtime/protocol/tools/define";
import { taskTools } from "@mivo/shared/runtime/protocol/tools/tasks";
import { useEffect } from "react";
import { bumpTaskFilesRevision } from "../coworkers/file-text";
import { useRuntimeClient } from "../stores/current-runtime";
import { useTablesLoaded } from "../stores/loaded";
import { useCoworkers } from "../stores/records";

type Trigger = ToolInput<typeof taskTools.reconcile_trained_tasks>["trigger"];

/** Has the coworker's tasks be what its skills folder holds, which others may have changed. Says whether that worked. */
export async function reconcileTrainedTasks(client: RuntimeCaller, trigger: Trigger): Promise<boolean> {
  const result = await client.call(taskTools.reconcile_trained_tasks, { trigger });
  // A reconcile that changed nothing leaves the revision alone and so causes no new reading of
  // files.
  if (result.ok && result.data.added + result.data.removed > 0) bumpTaskFilesRevision();
  return result.ok;
}

/** Does so whenever the person comes to see the tasks. */
export function useReconcileTasks(
  coworkerId: string,
  enabled: boolean,
  kind: Trigger["kind"] = "task_panel_open",
): void {
  const client = useRuntimeClient();
  const isLoaded = useTablesLoaded(["projects", "coworkers", "trained_tasks"]);
  // An empty id means that no coworker is chosen, so nothing is asked.
  const isReady = enabled && isLoaded && coworkerId !== "";
  useEffect(() => {
    // The outcome is not used here. A new client, coworker or kind asks again, as does becoming
    // ready after not being so.
    if (client && isReady) void reconcileTrainedTasks(client, { kind, coworker_id: coworkerId });
  }, [client, isReady, kind, coworkerId]);
}

export function useReconcileOnProfile(coworkerId: string): void {
  // An id without a coworker record keeps the hook disabled; it asks once the record appears.
  const isThere = useCoworkers().some(({ id }) => id === coworkerId);
  useReconcileTasks(coworkerId, isThere, "profile_open");
}
