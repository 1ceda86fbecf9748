import { existsSync, mkdirSync, readdirSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { runToEnd } from "./child";

const PROBE_MS = 5000;

/** Bubblewrap as the system has it: one that lies where coworkers can write would be no fence. */
const BUBBLEWRAP = "/usr/bin/bwrap";

/** Parts of the Runtime folder that are none of the AI apps' business, as are all single files in it. */
const HIDDEN = ["run", "secrets"];
/** They are there from the start on, so that what is made in them later can be seen. */
const SHARED = ["coworkers", "scratch", "hooks", "attachments"];

let works: Promise<boolean> | undefined;

/**
 * The words before a command that hide the Runtime's store and keys from it and from all that it starts, whatever a
 * script does. Empty where the system has no such fence; then only what a call shows of itself can be judged.
 */
export async function fenceAround(runtimeFolder: string): Promise<readonly string[]> {
  if (process.platform !== "linux" || !existsSync(BUBBLEWRAP)) return [];
  const open = ["--dev-bind", "/", "/"];
  // Some systems let ordinary people make none.
  works ??= runToEnd(BUBBLEWRAP, [...open, "--tmpfs", tmpdir(), "--", "true"], {
    ...{ env: {}, cwd: "/", timeoutMs: PROBE_MS },
  }).then((end) => end?.code === 0);
  if (!(await works)) return [];
  const folder = realpathSync(runtimeFolder);
  for (const name of SHARED) mkdirSync(join(folder, name), { recursive: true, mode: 0o700 });
  const shared = readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !HIDDEN.includes(entry.name))
    .map(({ name }) => join(folder, name));
  const back = shared.flatMap((path) => [
    path === join(folder, "hooks") ? "--ro-bind" : "--bind",
    path,
    path,
  ]);
  return [BUBBLEWRAP, ...open, "--tmpfs", folder, ...back, "--remount-ro", folder, "--"];
}
