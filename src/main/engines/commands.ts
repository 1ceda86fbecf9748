import { existsSync } from "node:fs";
import { join } from "node:path";
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { PlatformFamily } from "./sources";

// What is run for an AI app. "mivo" stands for the Runtime's own tool, which then talks to the app.

export type EngineAction = "install" | "login" | "status";

export interface EngineCommand {
  readonly command: string;
  readonly args: readonly string[];
}

const commandOf = (line: string): EngineCommand => {
  const [command = "", ...args] = line.split(" ");
  return { command, args };
};

const COMMANDS: Readonly<
  Record<Exclude<EngineAction, "install">, Readonly<Record<EngineId, EngineCommand | null>>>
> = {
  login: {
    claude: commandOf("mivo harness login claude"),
    codex: commandOf("codex login"),
    copilot: commandOf("mivo harness login copilot"),
    cursor: commandOf("mivo harness login cursor --json"),
    opencode: commandOf("opencode auth login"),
    antigravity: commandOf("mivo harness login antigravity"),
    vibe: null,
  },
  status: {
    claude: commandOf("mivo harness status claude"),
    // It may be signed in in the person's own folder, which the tool knows.
    codex: commandOf("mivo harness status codex"),
    copilot: null,
    cursor: commandOf("mivo harness status cursor --json"),
    opencode: commandOf("opencode auth list"),
    antigravity: commandOf("mivo harness status antigravity"),
    vibe: null,
  },
};

const cursorFolder = ({ LOCALAPPDATA }: NodeJS.ProcessEnv): string | null =>
  LOCALAPPDATA ? join(LOCALAPPDATA, "cursor-agent") : null;

export function cursorAgentInstalled(environment: NodeJS.ProcessEnv): boolean {
  const folder = cursorFolder(environment);
  return folder !== null && existsSync(folder);
}

/** The command for an action; an install has one only where it updates what is there. */
export function engineCommandFor(
  action: EngineAction,
  engine: EngineId,
  platform: PlatformFamily,
  cursorInstalled: boolean,
  environment: NodeJS.ProcessEnv,
): EngineCommand | null {
  if (action !== "install") return COMMANDS[action][engine];
  const folder = cursorFolder(environment);
  if (engine !== "cursor" || platform !== "win32" || !cursorInstalled || folder === null) return null;
  return { command: "powershell.exe", args: ["-NoProfile", "-File", join(folder, "agent.ps1"), "update"] };
}

/** How long a command may take; someone who signs in elsewhere may take their time. */
export function engineCommandTimeout(action: EngineAction, engine: EngineId): number | undefined {
  if (action === "status") return 30_000;
  const isTimed = action === "install" || engine === "claude" || engine === "copilot" || engine === "cursor";
  return isTimed ? 600_000 : undefined;
}

/** A desktop starts programs with a shorter PATH than a terminal: the folders of installers come before it. */
export function engineSearchEnvironment(
  environment: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): NodeJS.ProcessEnv {
  const { USERPROFILE, HOME, LOCALAPPDATA, PATH, Path } = environment;
  const homes = [...new Set([USERPROFILE, HOME])].filter((home): home is string => Boolean(home));
  const folders = homes.flatMap((home) => [`${home}/.local/bin`, `${home}/.opencode/bin`]);
  if (platform === "win32" && LOCALAPPDATA) {
    folders.push(
      join(LOCALAPPDATA, "Programs", "OpenAI", "Codex", "bin"),
      join(LOCALAPPDATA, "cursor-agent"),
      join(LOCALAPPDATA, "Microsoft", "WinGet", "Links"),
    );
  }
  if (folders.length === 0) return { ...environment };
  const path = [...folders, PATH ?? Path ?? ""].filter(Boolean).join(platform === "win32" ? ";" : ":");
  return { ...environment, PATH: path, ...(platform === "win32" && { Path: path }) };
}

const OPENCODE_FOLDERS = {
  XDG_CONFIG_HOME: "config",
  XDG_DATA_HOME: "data",
  XDG_STATE_HOME: "state",
  XDG_CACHE_HOME: "cache",
} as const;

const OPENCODE_OWN: readonly string[] = [
  "OPENCODE_CONFIG",
  "OPENCODE_CONFIG_DIR",
  ...Object.keys(OPENCODE_FOLDERS),
];

/** OpenCode as Mivo has set it up, apart from the person's own. */
export function openCodeEnvironment(
  environment: NodeJS.ProcessEnv,
  runtimeDirectory: string,
): NodeJS.ProcessEnv {
  const others = Object.entries(environment).filter(([name]) => !OPENCODE_OWN.includes(name.toUpperCase()));
  const own = Object.entries(OPENCODE_FOLDERS).map(([name, folder]) => [
    name,
    join(runtimeDirectory, "engines", "opencode", folder),
  ]);
  return Object.fromEntries([...others, ...own]);
}
