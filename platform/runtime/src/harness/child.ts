import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { constants, setPriority } from "node:os";
import { stripVTControlCharacters } from "node:util";

const KILL_AFTER_MS = 2000;
const KEPT_ERROR_OUTPUT = 4000;

export interface Child {
  readonly process: ChildProcessWithoutNullStreams;
  /** The last of what it wrote to its error stream. */
  errorOutput(): string;
  readonly ended: Promise<number | null>;
  /** Ends the process and all that it has started. */
  kill(): Promise<void>;
}

/**
 * Becomes a program, and leaves a watcher in its process group. That one waits for the end of a pipe, which also
 * comes when this process is killed, and then ends the whole group.
 */
const WATCHED = `(trap '' HUP INT TERM; read -r end; kill -KILL 0) <&3 3<&- >/dev/null 2>&1 & exec "$@" 3<&-`;

/** Starts a program in a process group of its own. Its helpers end with it, and all of them with this process. */
export function startChild(
  command: string,
  args: readonly string[],
  { cwd, env }: { readonly cwd: string; readonly env: Record<string, string> },
): Child {
  const isWindows = process.platform === "win32";
  const options = { cwd, env, windowsHide: true };
  const child = isWindows
    ? // Windows starts command files only through its shell.
      spawn(command, args, { ...options, shell: command.endsWith(".cmd") })
    : (spawn("/bin/sh", ["-c", WATCHED, "sh", command, ...args], {
        ...options,
        detached: true,
        stdio: ["pipe", "pipe", "pipe", "pipe"],
      }) as ChildProcessWithoutNullStreams);
  const watcher = child.stdio[3];
  watcher?.on("error", () => {});
  let errors = "";
  child.stderr.on("data", (chunk: Buffer) => {
    errors += chunk;
    // From the beginning of a line on, where there is one.
    if (errors.length > KEPT_ERROR_OUTPUT) errors = errors.slice(-KEPT_ERROR_OUTPUT).replace(/^.*\n/, "");
  });
  // Writing to a process that has just ended is told by its end.
  child.stdin.on("error", () => {});
  /** The time that a program has to end when it is asked to. A fence around it is gone at once. */
  let grace: Promise<void> | undefined;
  const outputEnded = new Promise((resolve) => child.stdout.once("close", resolve));
  /** It has ended, or could not begin. */
  const gone = new Promise<void>((resolve) => {
    for (const event of ["exit", "error"]) child.once(event, () => resolve());
  });
  const ended = new Promise<number | null>((resolve) => {
    child.once("error", (error) => {
      errors += error.message;
      resolve(null);
    });
    child.once("exit", async (code) => {
      await grace;
      watcher?.destroy();
      resolve(code);
    });
  });
  const signal = (name: NodeJS.Signals) => {
    // A signal to a program that could not begin would end this one, and all in its group.
    if (child.pid === undefined) return;
    try {
      if (isWindows) child.kill(name);
      else process.kill(-child.pid, name);
    } catch {
      // It has ended by itself.
    }
  };
  return {
    process: child,
    errorOutput: () => stripVTControlCharacters(errors).trim(),
    ended,
    async kill() {
      // Its id may be another's by now.
      if (child.exitCode !== null || child.signalCode !== null) return;
      grace ??= new Promise((resolve) => {
        const timer = setTimeout(() => {
          signal("SIGKILL");
          resolve();
        }, KILL_AFTER_MS);
        void Promise.all([gone, outputEnded]).then(() => {
          clearTimeout(timer);
          resolve();
        });
      });
      signal("SIGTERM");
      await ended;
    },
  };
}

export interface ProgramEnd {
  readonly code: number;
  readonly output: string;
  readonly errorOutput: string;
}

/** Lets everything that the person waits for go first. */
export function yieldToOthers({ process: { pid } }: Child): void {
  if (pid === undefined) return;
  try {
    setPriority(pid, constants.priority.PRIORITY_LOW);
  } catch {
    // It has ended by itself.
  }
}

/** Runs a program to its end, in the background; null when it could not be started or took too long. */
export async function runToEnd(
  command: string,
  args: readonly string[],
  {
    env,
    cwd,
    timeoutMs,
    maxOutput = KEPT_ERROR_OUTPUT,
    signal,
  }: {
    readonly env: Record<string, string>;
    readonly cwd: string;
    readonly timeoutMs: number;
    /** So many characters of what it says are kept. */
    readonly maxOutput?: number;
    /** Ends it before its time. */
    readonly signal?: AbortSignal;
  },
): Promise<ProgramEnd | null> {
  if (signal?.aborted) return null;
  const child = startChild(command, args, { cwd, env });
  yieldToOthers(child);
  child.process.stdin.end();
  let output = "";
  child.process.stdout.on("data", (chunk: Buffer) => {
    output = (output + chunk).slice(0, maxOutput);
  });
  const closed = new Promise<void>((resolve) => child.process.once("close", () => resolve()));
  let late = false;
  const end = () => {
    late = true;
    void child.kill();
  };
  const timer = setTimeout(end, timeoutMs);
  signal?.addEventListener("abort", end, { once: true });
  const code = await child.ended;
  clearTimeout(timer);
  signal?.removeEventListener("abort", end);
  if (late || code === null) return null;
  await closed;
  return { code, output, errorOutput: child.errorOutput() };
}
