import { copyFileSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { Environment } from "./environment";

/**
 * OpenCode installs what it needs behind a lock in its state folder. Whoever ends it meanwhile leaves that locked for a
 * minute, in which no chat of it answers. So one that is only asked something has a state folder of its own, with the
 * models that the person used last: it takes the first of them by itself.
 */
export function lookVariables(
  directory: string,
  { HOME = homedir(), XDG_STATE_HOME }: Environment,
): Record<string, string> {
  const own = join(directory, "looks");
  mkdirSync(join(own, "opencode"), { recursive: true, mode: 0o700 });
  const models = join("opencode", "model.json");
  try {
    copyFileSync(join(XDG_STATE_HOME || join(HOME, ".local", "state"), models), join(own, models));
  } catch {
    // The person has used none.
  }
  return { XDG_STATE_HOME: own };
}
