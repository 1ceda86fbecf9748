import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SpawnArguments } from "@mivo/shared/runtime/protocol/tools/sessions";
import type { SessionOwner } from "../../../coworkers/folders";
import { getHardLimits } from "../../../stores/records";
import { browserOption, modeAfterAppsReady, startPaths } from "../session-options";
import type { StartRequest } from "./planner";

/** What a new session may do, and with which AI app; null where the coworker's folder cannot be had. */
export async function spawnSettings(
  { engine, model, effort_level, context_size, fast }: StartRequest,
  owner: SessionOwner,
  client: RuntimeCaller,
  limits = getHardLimits(),
): Promise<Omit<SpawnArguments, "cwd"> | null> {
  const paths = await startPaths({ kind: "chat", ...owner }, client, limits);
  if (!paths) return null;
  return {
    ...paths,
    ...browserOption(engine),
    mode: await modeAfterAppsReady(),
    isolation: "shared",
    deliver: "push",
    ...(engine !== null && { harness: engine }),
    ...(model === null ? { model_tier: "mid" } : { model }),
    ...(effort_level !== undefined && { effort_level }),
    ...(context_size !== undefined && { context_size }),
    ...(fast !== undefined && { fast }),
  };
}
