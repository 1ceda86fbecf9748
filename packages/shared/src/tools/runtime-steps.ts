import { coworkerTools } from "../runtime/protocol/tools/coworkers";
import type { RuntimeToolStep } from "./tables";

/**
 * What a coworker does with the Runtime's tools; any that is not here is "other". Those that coworkers have say so in
 * their entries, the rest stands in chats of before.
 */
export const RUNTIME_TOOL_STEPS: ReadonlyMap<string, RuntimeToolStep> = new Map<string, RuntimeToolStep>([
  ["send", "messaged"],
  ["list_harnesses", "checkedApps"],
  ["list_supported_models", "checkedApps"],
  ["read_message", "readUpdate"],
  ["inbox", "readUpdate"],
  ["events", "readUpdate"],
  ["status", "checked"],
  ["cancel", "stopped"],
  ...Object.values(coworkerTools).map(({ name, step }) => [name, step] as const),
]);
