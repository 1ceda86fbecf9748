import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { RuntimeContext } from "../context";
import { refuse } from "../refusal";

/** What the person must have allowed before an AI app gets to work. */
export function requireMode(
  { machinePolicy }: Pick<RuntimeContext, "machinePolicy">,
  mode: SessionMode | undefined,
): void {
  if (mode !== undefined && machinePolicy.modeHere(mode) !== mode)
    refuse("yolo_not_allowed", "The person has not allowed coworkers to act without asking");
}
