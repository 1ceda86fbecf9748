/*
 * Runs a session spawn at most twice. The first call carries the arguments as given; a second call
 * without skill_dirs follows only when the first was refused as invalid or forbidden over that
 * very field. Computer use is prepared once, ahead of both attempts.
 */
import { recordRefusal } from "@mivo/shared/report/refusals";
import type { RuntimeCaller, RuntimeCallOptions, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import type { SpawnOutput } from "@mivo/shared/runtime/protocol/session";
import { type SpawnArguments, sessionTools } from "@mivo/shared/runtime/protocol/tools/sessions";
import { prepareComputerUse, rememberComputerUse } from "./computer-use";

/** Starts a coworker's session; without the folders of its skills where the Runtime refuses those. */
export async function spawnWithSkills(
  caller: RuntimeCaller,
  args: SpawnArguments,
  options: RuntimeCallOptions = {},
): Promise<RuntimeCallResult<SpawnOutput>> {
  const usesComputer = await prepareComputerUse();
  const spawn = async (spawnArgs: SpawnArguments) => {
    const result = await caller.call(sessionTools.spawn, spawnArgs, options);
    // Sits inside the helper so that whichever attempt succeeds is remembered.
    if (result.ok && usesComputer) await rememberComputerUse(result.data);
    const refusedField = result.ok ? null : recordRefusal("spawn", result.error, spawnArgs).data.field;
    return { result, refusedField };
  };

  const { result, refusedField } = await spawn(args);
  const { skill_dirs: skillDirs, ...withoutSkills } = args;
  const isRefusal =
    !result.ok && (result.error.code === "invalid_params" || result.error.code === "forbidden");
  // The field can be a path: "skill_dirs.0" splits to "skill_dirs" and counts, while a null field
  // never matches.
  const isAboutSkills = isRefusal && refusedField?.split(".")[0] === "skill_dirs";
  if (!isAboutSkills || skillDirs === undefined) return result;
  return (await spawn(withoutSkills)).result;
}
