import { accessSync, constants, readdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, isAbsolute, join } from "node:path";

export type Environment = Readonly<Record<string, string | undefined>>;

/**
 * The environment in which AI apps run: the person's own. What is named after Mivo is between the application and
 * this Runtime, some of it secret, and stays out; the scripted apps' own settings are no secrets.
 */
export function appEnvironment(environment: Environment): Record<string, string> {
  const passed = Object.entries(environment).filter(
    (entry): entry is [string, string] =>
      entry[1] !== undefined && (!entry[0].startsWith("MIVO_") || entry[0].startsWith("MIVO_AI_APPS_")),
  );
  return { ...Object.fromEntries(passed), PATH: searchFolders(environment).join(delimiter) };
}

/** A desktop starts programs with a shorter PATH than a terminal: the usual install folders come behind it. */
function searchFolders({ PATH = "", HOME = homedir(), MIVO_RUNTIME_DIR }: Environment): readonly string[] {
  const usual = [".local/bin", ".opencode/bin", ".npm-global/bin", ".bun/bin"].map((name) =>
    join(HOME, name),
  );
  const system = process.platform === "win32" ? [] : ["/opt/homebrew/bin", "/usr/local/bin"];
  const own = MIVO_RUNTIME_DIR ? installedFolders(join(MIVO_RUNTIME_DIR, "engines", "antigravity")) : [];
  return [...new Set([...PATH.split(delimiter).filter(Boolean), ...usual, ...system, ...own])];
}

/** The application installs an app here that has no installer of its own: a folder a version, the newest first. */
function installedFolders(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
      .filter((version) => !version.startsWith("."))
      .sort((one, other) => other.localeCompare(one, "en", { numeric: true }))
      .map((version) => join(folder, version));
  } catch {
    return [];
  }
}

const ENDINGS = process.platform === "win32" ? [".exe", ".cmd", ""] : [""];

/** The absolute path of a command, or null. */
export function findCommand(command: string, environment: Environment): string | null {
  if (isAbsolute(command)) return isProgram(command) ? command : null;
  for (const folder of searchFolders(environment)) {
    for (const ending of ENDINGS) {
      const path = join(folder, command + ending);
      if (isProgram(path)) return path;
    }
  }
  return null;
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
