import { existsSync, mkdirSync, readdirSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { isWithin } from "../folders/work-folders";
import type { FencedFolder } from "../permissions/fenced-folders";
import { runToEnd } from "./child";
import { closeWaysOut, hasWayOut } from "./outside-helpers";

const PROBE_MS = 15_000;
/** The history of a large repository may take longer; then more is asked. */
const GIT_MS = 5000;

/** Bubblewrap as the system has it: one that lies where coworkers can write would be no fence. */
const BUBBLEWRAP = "/usr/bin/bwrap";

/** Parts of the Runtime folder that are none of the AI apps' business, as are all single files in it. */
const HIDDEN = ["run", "secrets"];
/** They are there from the start on, so that what is made in them later can be seen. */
const SHARED = ["coworkers", "scratch", "hooks", "attachments"];

/** Without rights of its own in it, nobody can take it down from inside or look out through other processes. */
const START = [BUBBLEWRAP, "--unshare-user", "--cap-drop", "ALL", "--dev-bind", "/", "/"] as const;

export interface Fence {
  /** The words before a command that keep it and all that it starts in. Empty where there is no fence. */
  readonly command: readonly string[];
  /** The folders to which nothing in it finds a way at this moment. */
  readonly holds: () => readonly FencedFolder[];
}

export const NO_FENCE: Fence = { command: [], holds: () => [] };

interface Fenced {
  /** Its store and its keys are hidden. */
  readonly runtimeFolder: string;
  readonly folders: readonly FencedFolder[];
  readonly environment: Readonly<Record<string, string | undefined>>;
  /** Hears once why this system has no fence. */
  readonly missing: (reason: string) => void;
}

/** Some systems let ordinary people make none, and many containers nobody. */
async function canFence(missing: Fenced["missing"]): Promise<boolean> {
  if (process.platform !== "linux") return false;
  if (!existsSync(BUBBLEWRAP)) {
    missing("Bubblewrap is not installed");
    return false;
  }
  const [program, ...words] = START;
  const end = await runToEnd(program, [...words, "--perms", "0000", "--tmpfs", tmpdir(), "--", "true"], {
    env: {},
    cwd: "/",
    timeoutMs: PROBE_MS,
  });
  if (end?.code !== 0) missing(end?.errorOutput || "Bubblewrap did not start");
  return end?.code === 0;
}

let works: Promise<boolean> | undefined;

/** Where the system has no fence, only what a call shows of itself can be judged. */
export async function makeFence({ runtimeFolder, folders, environment, missing }: Fenced): Promise<Fence> {
  works ??= canFence(missing);
  if (!(await works)) return NO_FENCE;
  const own = realpathSync(runtimeFolder);
  for (const name of SHARED) mkdirSync(join(own, name), { recursive: true, mode: 0o700 });
  const closed = folders.length === 0 ? null : await closeWaysOut(own);
  const around = (kept: readonly FencedFolder[]) => wordsAround(own, kept, closed ?? []);
  const whole = around(folders);
  // To git a hidden folder would be a deleted one, and it has copies of what it knows.
  const known = await Promise.all(folders.map(({ isHidden, path }) => isHidden && isKnownToGit(whole, path)));
  const kept = folders.filter((_, index) => !known[index]);
  return { command: around(kept), holds: () => (closed === null || hasWayOut(environment) ? [] : kept) };
}

function wordsAround(
  own: string,
  folders: readonly FencedFolder[],
  closed: readonly string[],
): readonly string[] {
  const shared = readdirSync(own, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !HIDDEN.includes(entry.name))
    .map(({ name }) => join(own, name));
  const back = shared.flatMap((path) => [path === join(own, "hooks") ? "--ro-bind" : "--bind", path, path]);
  const above = foldersAbove([own, ...folders.map(({ path }) => path)]).filter(
    (path) => !folders.some((folder) => isWithin(folder.path, path)),
  );
  const isShared = (path: string) => shared.some((folder) => path !== folder && isWithin(folder, path));
  return [
    ...START,
    ...above.filter((path) => !isWithin(own, path)).flatMap(inPlace),
    ...closed,
    "--tmpfs",
    own,
    ...back,
    "--remount-ro",
    own,
    ...above.filter(isShared).flatMap(inPlace),
    ...folders.flatMap(({ path, isHidden }) =>
      // Who copies the folder around it has to hear that something is missing.
      isHidden ? ["--perms", "0000", "--tmpfs", path, "--remount-ro", path] : ["--ro-bind", path, path],
    ),
    "--",
  ];
}

/** A folder that is mounted in its own place cannot be moved away with all that is fenced in it. */
const inPlace = (path: string) => ["--bind", path, path];

/** From the outermost on, without the root. */
function foldersAbove(paths: readonly string[]): readonly string[] {
  const found = new Set<string>();
  for (const path of paths)
    for (let above = dirname(path); above !== dirname(above); above = dirname(above)) found.add(above);
  return [...found].sort((one, other) => one.length - other.length);
}

/** Whether git knows what lies in a folder, or ever did. It is asked inside the fence: its settings may run programs. */
async function isKnownToGit([program = "", ...words]: readonly string[], path: string): Promise<boolean> {
  let top = dirname(path);
  while (!existsSync(join(top, ".git")) && dirname(top) !== top) top = dirname(top);
  if (!existsSync(join(top, ".git"))) return false;
  const look = 'git ls-files -- "$1" && git log --all --format=%h -n 1 -- "$1"';
  const end = await runToEnd(program, [...words, "sh", "-c", look, "sh", path], {
    env: { PATH: "/usr/bin:/bin", GIT_OPTIONAL_LOCKS: "0" },
    cwd: top,
    timeoutMs: GIT_MS,
  });
  return end?.code !== 0 || end.output !== "";
}
