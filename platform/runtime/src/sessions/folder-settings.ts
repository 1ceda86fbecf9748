import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, relative, sep } from "node:path";
import { digestOf } from "@mivo/node/digest";
import { FOLDER_SETTINGS_TOOL } from "@mivo/shared/tools/tables";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import { filesNamedIn, keptFor, runsAtALook, textOf, variablesAgainst } from "../folders/repository-settings";
import { isWithin } from "../folders/work-folders";
import type { PermissionDecision, PermissionQuestion } from "../harness/agent";
import type { AiApp } from "../harness/apps";
import { placeFile } from "../harness/place-file";
import { shownInput } from "../harness/tool-calls";
import { type FencedFolder, identityOf } from "../permissions/fenced-folders";
import { realPath } from "../permissions/real-path";

// What a project folder brings along for an AI app. Whoever made the folder may be a stranger.

/** What apps keep for themselves in a folder such as ".claude": packages, copies of the project, notes. */
const THEIR_OWN =
  `node_modules bun.lock package-lock.json .gitignore worktrees agent-memory scheduled_tasks.lock`.split(" ");
const MAX_DEPTH = 8;
/** So many are read; of others and of large ones counts when they last changed, which nobody can make up. */
const READ_FILES = 500;
const READ_BYTES = 256 * 1024;
/** Nobody says yes to more, and no app gets them. */
const MAX_FILES = 20_000;

/** The folder itself and those above it, without the person's home: what lies there is their own. */
function foldersFrom(cwd: string, home: string): readonly string[] {
  const homes = [home, realPath(home)];
  const folders: string[] = [];
  for (let folder = cwd; !homes.includes(folder); folder = dirname(folder)) {
    folders.push(folder);
    if (folder === dirname(folder)) break;
  }
  return folders;
}

/** The files at a path and below it, wherever links lead. A stranger may have put anything there. */
function* pathsAt(path: string, depth = 0): Generator<string> {
  let names: readonly string[] | null = null;
  try {
    const found = statSync(path, { throwIfNoEntry: false });
    if (!found) return;
    if (found.isDirectory() && depth < MAX_DEPTH) {
      const isTheirs = depth === 0 && basename(path).startsWith(".");
      names = readdirSync(path).filter((name) => !isTheirs || !THEIR_OWN.includes(name));
    }
  } catch {
    // It is told apart from others all the same.
  }
  if (names === null) yield path;
  else for (const name of names.toSorted()) yield* pathsAt(join(path, name), depth + 1);
}

function textAt(path: string, isRead = true): string {
  try {
    const found = statSync(path);
    if (isRead && found.isFile() && found.size <= READ_BYTES) return readFileSync(path, "utf8");
    return `${found.size} B, ${new Date(found.ctimeMs).toISOString()}`;
  } catch (error) {
    return String(error);
  }
}

const filesAt = (path: string) => [...pathsAt(path)].map((file) => [file, textAt(file)] as const);

const depthOf = (path: string): number => path.split(sep).length;

type Context = Pick<RuntimeContext, "choices" | "directory" | "environment">;

interface Place {
  readonly app: AiApp;
  readonly cwd: string;
  /** Whose session it is. */
  readonly scope: string | undefined;
}

/** What the person has said to the settings that a session's folder has for its AI app, once for each content. */
export function createFolderSettings(context: Context, place: () => Place) {
  const { choices, directory, environment } = context;
  const home = environment.HOME || homedir();
  const listFiles = (cwd: string, names: readonly string[]) =>
    foldersFrom(cwd, home).flatMap((folder) => names.map((name) => join(folder, name)));
  const keptAround = (cwd: string) => foldersFrom(realPath(cwd), home).flatMap((top) => keptFor(top));

  /** What git would run there. */
  function filesForGit(cwd: string) {
    const { settings, hooks } = runsAtALook(keptAround(cwd));
    return [
      ...settings.map((file) => [file.path, textOf(file.settings)] as const),
      ...[...hooks, ...settings.flatMap(filesNamedIn)].flatMap((path) => filesAt(path)),
    ];
  }

  /** Null where the folder has none. */
  function read() {
    const { app, cwd, scope } = place();
    const instructions = listFiles(cwd, app.alone.told);
    const paths: string[] = [];
    for (const start of listFiles(cwd, app.obeys))
      for (const file of pathsAt(start))
        if (!instructions.some((told) => isWithin(told, file)) && paths.push(file) > MAX_FILES)
          return { name: "", input: "", isWanted: false };
    // What has a name of its own in such a folder is obeyed at once, so it comes before all that lies further down.
    const isRead = new Set(
      paths.toSorted((one, other) => depthOf(one) - depthOf(other)).slice(0, READ_FILES),
    );
    const found = [
      ...filesForGit(cwd),
      ...paths.map((path) => [path, textAt(path, isRead.has(path))] as const),
    ];
    if (found.length === 0) return null;
    const name = `folder settings ${digestOf(JSON.stringify(found))}`;
    found.sort(([one], [other]) => depthOf(one) - depthOf(other));
    const input = JSON.stringify(
      Object.fromEntries(found.map(([path, text]) => [relative(cwd, path), text])),
    );
    return { name, input, isWanted: choices.get(name, z.boolean(), scope) };
  }

  return {
    /** The AI app may take all that the folder has for it. */
    isObeyed(): boolean {
      const found = read();
      return found === null || found.isWanted === true;
    },

    async settle(
      ask: (question: PermissionQuestion) => Promise<PermissionDecision>,
      signal: AbortSignal,
    ): Promise<void> {
      const found = read();
      if (found?.isWanted !== null) return;
      const shown = { ...shownInput(found.input), description: null, kind: null };
      const decision = await ask({ tool: FOLDER_SETTINGS_TOOL, ...shown });
      signal.throwIfAborted();
      if (decision !== "cancelled") choices.put(found.name, decision === "allow", place().scope);
    },
    /** The person will be asked again. */
    forgetAnswer(): void {
      const found = read();
      if (found) choices.forget(found.name, place().scope);
    },

    /** What only a fence keeps from an AI app which is to start without it. */
    toHide(): readonly FencedFolder[] {
      const { app, cwd } = place();
      return listFiles(cwd, app.alone.hidden).flatMap((path) => {
        const found = { path: realPath(path), isHidden: true };
        const identity = identityOf(path);
        if (identity !== null) return [{ ...found, identity }];
        // To apps an empty file is none.
        const instead = () => placeFile(join(directory, "hooks"), "nothing", "");
        return existsSync(path) ? [{ ...found, identity: "", instead: instead() }] : [];
      });
    },
    /** With these git runs nothing of that either. */
    variables: () =>
      variablesAgainst(keptAround(place().cwd), join(directory, "hooks"), environment.GIT_CONFIG_PARAMETERS),
    /** Some apps also find commands further down, and in other folders where they may work. */
    hasCommand(name: string): boolean {
      const path = name.replaceAll(":", "/");
      const files = [`.claude/skills/${path}/SKILL.md`, `.claude/commands/${path}.md`];
      return listFiles(place().cwd, files).some((file) => existsSync(file));
    },
    /** The instructions that an AI app misses then. */
    words(): string {
      const { app, cwd } = place();
      const files = listFiles(cwd, app.alone.told).flatMap((path) => filesAt(path));
      return files.map(([path, text]) => `Contents of ${path}:\n\n${text}`).join("\n\n");
    },
  };
}
