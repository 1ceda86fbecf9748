import { accessSync, constants, existsSync, mkdirSync, readdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, isAbsolute, join } from "node:path";
import { makeTemporaryFolder, temporaryVariables } from "../folders/temporary-folder";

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
  const own = {
    // What works for no chat, such as a sign-in, loads no code either from where coworkers write.
    PATH: searchFolders(environment).join(delimiter),
    ...codexHome(environment),
    ...(environment.MIVO_RUNTIME_DIR && temporaryVariables(makeTemporaryFolder(environment, "mivo"))),
  };
  return { ...Object.fromEntries(passed), ...own };
}

/** With these a coworker's shell would use the screen past the person's word, and go on after they stopped it. */
const SCREEN_NAMES = ["DISPLAY", "WAYLAND_DISPLAY", "XAUTHORITY"];

/** In the Runtime folder. */
export const LOOKS = "looks";

/**
 * Where an AI app starts that is only asked something. It runs what the settings there and in each folder above tell it to,
 * and in the system's folder for temporary files every user of this computer can leave some.
 */
export function folderForLooks({ MIVO_RUNTIME_DIR, HOME = homedir() }: Environment): string {
  if (!MIVO_RUNTIME_DIR) return HOME;
  const folder = join(MIVO_RUNTIME_DIR, LOOKS);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** What coworkers work in. A sign-in, which opens the person's browser, has the screen as well. */
export const coworkerEnvironment = (environment: Environment): Record<string, string> =>
  Object.fromEntries(
    Object.entries(appEnvironment(environment)).filter(([name]) => !SCREEN_NAMES.includes(name)),
  );

/**
 * Codex has a folder of its own here, which a sign-in through Mivo fills. Until then it works as the person has signed
 * in to it elsewhere.
 */
function codexHome({
  CODEX_HOME,
  MIVO_PERSONAL_CODEX_HOME,
  HOME = homedir(),
}: Environment): Record<string, string> {
  if (!CODEX_HOME) return {};
  const isSignedIn = (folder: string) => existsSync(join(folder, "auth.json"));
  const personal = MIVO_PERSONAL_CODEX_HOME || join(HOME, ".codex");
  if (!isSignedIn(CODEX_HOME) && isSignedIn(personal)) return { CODEX_HOME: personal };
  // Codex does not start without its folder.
  mkdirSync(CODEX_HOME, { recursive: true, mode: 0o700 });
  return {};
}

/** A desktop starts programs with a shorter PATH than a terminal: the usual install folders come behind it. */
function searchFolders({ PATH = "", HOME = homedir(), MIVO_RUNTIME_DIR }: Environment): readonly string[] {
  const usual = [".local/bin", ".opencode/bin", ".npm-global/bin", ".bun/bin"].map((name) =>
    join(HOME, name),
  );
  const system = process.platform === "win32" ? [] : ["/opt/homebrew/bin", "/usr/local/bin"];
  // The one app that the application installs itself.
  const own = MIVO_RUNTIME_DIR ? versionsIn(join(MIVO_RUNTIME_DIR, "engines", "antigravity")) : [];
  return [...new Set([...PATH.split(delimiter).filter(Boolean), ...usual, ...system, ...own])];
}

/** A folder for each version, the newest first. */
export function versionsIn(folder: string): readonly string[] {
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
