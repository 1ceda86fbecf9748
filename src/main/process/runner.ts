import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { endWithApp } from "./end-with-app";
import { errorCode, type MainReportContext, reportMainError } from "./errors";
import { killProcessTree, TREE_KILL_GRACE_MS, type TreeKillLogger, treeKillLogger } from "./tree-kill";

/** How a program that was run ended. There is always exactly one result, and never an exception. */
export type ProcessRunResult =
  /** The program ended by itself; a signal leaves no code. */
  | {
      readonly status: "exited";
      readonly code: number | null;
      readonly stdout: string;
      readonly stderr: string;
    }
  | {
      readonly status: "not-started";
      readonly notFound: boolean;
      readonly message: string;
      readonly errno?: string;
      readonly reported?: true;
    }
  /** The run was given up. */
  | { readonly status: "failed"; readonly message: string };

/** The message of a run that its abort signal ended. */
export const CANCELLED = "cancelled";

export type OutputStream = "stdout" | "stderr";
export type Reply = (text: string) => void;

export interface RunOptions {
  readonly timeoutMs?: number | undefined;
  readonly signal?: AbortSignal | undefined;
  /** Sees each piece of output as it comes, and may answer on standard input. */
  readonly onOutput?: (chunk: string, stream: OutputStream, reply: Reply) => void;
  /** All that the program gets on standard input. */
  readonly stdin?: string;
  /** Of a program that ended before it had read its input, only the way it ended counts. */
  readonly mayLeaveStdin?: boolean;
  /** Takes the 32 bytes that a program hands over on a pipe of its own, once it has ended well. */
  readonly onKey?: (key: Buffer) => void;
  /** A run that is given up ends only once its program has ended. */
  readonly waitForExit?: boolean;
  /** Together with `waitForExit`: an aborted program first gets the chance to end by itself. */
  readonly gentleAbort?: boolean;
  /** Goes on when Mivo ends: to stop it halfway would do harm. */
  readonly outlivesApp?: boolean;
}

export type ProcessRunner = (
  command: string,
  args: readonly string[],
  options?: RunOptions,
) => Promise<ProcessRunResult>;

export interface RunnerSettings {
  readonly platform?: NodeJS.Platform;
  readonly logger?: TreeKillLogger;
  /** Standard input stays open after a reply, for programs that ask more than once. */
  readonly interactive?: boolean;
  /** A program may end before it has read a reply. */
  readonly ignoresLostReplies?: boolean;
  /** Where a program that could not be started at all is reported. */
  readonly startSite?: MainReportContext["site"];
}

const MAX_OUTPUT_CHARACTERS = 1024 * 1024;
const KEY_BYTES = 32;
const GENTLE_END_MS = 5000;
/** A program that left others behind may have ended long before its output streams close. */
const LAST_OUTPUT_MS = 2000;

/** Runs programs, never through a shell. `env` is their whole environment, read anew at each start. */
export function createProcessRunner(env: NodeJS.ProcessEnv, settings: RunnerSettings = {}): ProcessRunner {
  return async (command, args, options = {}) => {
    const { timeoutMs, signal, outlivesApp = false } = options;
    if (signal?.aborted) return { status: "failed", message: CANCELLED };
    const platform = settings.platform ?? process.platform;
    // Ctrl+C in a terminal ends all of the app's own group.
    const isLimited = timeoutMs !== undefined || signal !== undefined;
    const isGroupLeader = platform !== "win32" && (isLimited || outlivesApp);
    try {
      const child = spawn(command, args, {
        env: options.onKey ? { ...env, MIVO_DESKTOP_VAULT_PIPE: "1" } : { ...env },
        stdio: options.onKey ? ["pipe", "pipe", "pipe", "pipe"] : ["pipe", "pipe", "pipe"],
        windowsHide: true,
        detached: isGroupLeader,
      }) as ChildProcessWithoutNullStreams;
      if (!outlivesApp) endChildWithApp(child, isGroupLeader);
      const ownsTree = isGroupLeader || platform === "win32";
      return await superviseRun(child, options, settings, (graceMs) =>
        ownsTree ? terminateTree(child, graceMs, settings) : killChild(child, graceMs),
      );
    } catch (error) {
      reportMainError(error, { site: settings.startSite ?? "main.process.spawn" });
      return { ...notStarted(error), notFound: false, message: String(error), reported: true };
    }
  };
}

function notStarted(error: unknown): Extract<ProcessRunResult, { status: "not-started" }> {
  const code = errorCode(error);
  return {
    status: "not-started",
    notFound: code === "ENOENT",
    message: error instanceof Error ? error.message : String(error),
    ...(code !== "unknown" && { errno: code }),
  };
}

function superviseRun(
  child: ChildProcessWithoutNullStreams,
  options: RunOptions,
  settings: RunnerSettings,
  terminate: (graceMs: number) => Promise<unknown>,
): Promise<ProcessRunResult> {
  return new Promise((settle) => {
    const { signal, timeoutMs, onOutput, waitForExit = false, gentleAbort = false } = options;
    const text = { stdout: "", stderr: "" };
    const key = options.onKey && receiveKey(child.stdio[3] as Readable);
    const ended = new Promise<void>((resolve) => child.once("exit", () => resolve()));
    const keepsInputOpen = settings.interactive === true || gentleAbort;
    let takesReplies = options.stdin === undefined;
    /** Set once the run is given up; from then on nothing else can become its result. */
    let isGivenUp = false;

    const closeOutput = () => {
      child.stdout.destroy();
      child.stderr.destroy();
      key?.close();
    };

    const giveUp = (): boolean => {
      if (isGivenUp) return false;
      isGivenUp = true;
      stopWatching();
      return true;
    };
    const stopWatching = () => {
      takesReplies = false;
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
    };

    const fail = async (message: string) => {
      if (!giveUp()) return;
      const terminated = terminate(TREE_KILL_GRACE_MS);
      if (waitForExit) await Promise.all([terminated, ended]);
      settle({ status: "failed", message });
    };
    const endsOnItsOwn = () => {
      child.stdin.end();
      return waitWithTimeout(ended, GENTLE_END_MS);
    };
    const abort = async () => {
      if (hasEnded(child)) return stopReading();
      if (!giveUp()) return;
      if (!(gentleAbort && waitForExit && (await endsOnItsOwn()))) await terminate(0);
      if (waitForExit) await ended;
      closeOutput();
      settle({ status: "failed", message: CANCELLED });
    };

    const reply: Reply = (answer) => {
      if (!takesReplies) return;
      takesReplies = keepsInputOpen;
      if (keepsInputOpen) child.stdin.write(answer);
      else child.stdin.end(answer);
    };
    const collect = (stream: OutputStream) => {
      child[stream].setEncoding("utf8").on("data", (chunk: string) => {
        if (isGivenUp) return;
        text[stream] += chunk;
        try {
          onOutput?.(chunk, stream, reply);
        } catch (error) {
          reportMainError(error, { site: "main.process.output" });
        }
        if (text[stream].length <= MAX_OUTPUT_CHARACTERS) return;
        closeOutput();
        void fail(`${stream} maxBuffer length exceeded`);
      });
      // A broken output pipe ends with the program.
      child[stream].on("error", () => {});
    };

    const finish = (result: () => ProcessRunResult) => {
      if (isGivenUp) return;
      isGivenUp = true;
      stopWatching();
      settle(result());
    };
    const exited = () =>
      finish(() => {
        const code = child.exitCode;
        const received = key?.received();
        if (code === 0 && received) options.onKey?.(received);
        return { status: "exited", code, ...text };
      });

    collect("stdout");
    collect("stderr");
    child.on("error", (error) => {
      // Other errors tell of signals that could not be sent.
      if (child.pid === undefined) finish(() => notStarted(error));
    });
    child.once("close", exited);
    /** What a program that ended left behind may hold its output open for ever. */
    const stopReading = () => {
      exited();
      closeOutput();
    };
    const timeUp = () => {
      if (hasEnded(child)) stopReading();
      else void fail(`timed out after ${timeoutMs} ms`);
    };
    child.once("exit", () => {
      // The immediate lets output be read first that waited while this process was busy or asleep.
      setTimeout(() => setImmediate(stopReading), LAST_OUTPUT_MS).unref();
    });

    child.stdin.on("error", () => {
      const { stdin, mayLeaveStdin } = options;
      const isAwaited = stdin === undefined ? onOutput && !settings.ignoresLostReplies : !mayLeaveStdin;
      if (isAwaited && child.pid !== undefined) void fail("stdin delivery failed");
    });
    // Without anyone to answer, a program that asks must not wait.
    if (options.stdin !== undefined || !(onOutput || gentleAbort)) child.stdin.end(options.stdin ?? "");

    // The immediate lets this process hear first of an end that it slept through.
    const timer =
      child.pid !== undefined && timeoutMs !== undefined
        ? setTimeout(() => setImmediate(timeUp), timeoutMs)
        : undefined;
    if (child.pid !== undefined) signal?.addEventListener("abort", abort, { once: true });
  });
}

/** Collects the key from its pipe; anything but exactly one key counts as none. */
function receiveKey(pipe: Readable): { received(): Buffer | undefined; close(): void } {
  let bytes = Buffer.alloc(0);
  let isBroken = false;
  pipe.on("data", (chunk: Buffer) => {
    bytes = Buffer.concat([bytes, chunk]);
    if (bytes.length > KEY_BYTES) pipe.destroy();
  });
  pipe.on("error", () => {
    isBroken = true;
  });
  return {
    received: () => (!isBroken && bytes.length === KEY_BYTES ? bytes : undefined),
    close: () => pipe.destroy(),
  };
}

async function terminateTree(child: ChildProcess, graceMs: number, settings: RunnerSettings): Promise<void> {
  const { logger = treeKillLogger, platform = process.platform } = settings;
  const { pid } = child;
  const rootEnded = hasEnded(child);
  if (pid === undefined || (platform === "win32" && rootEnded)) return;
  try {
    const { terminated } = await killProcessTree(pid, { logger, graceMs, rootEnded });
    // Ended by force at once, nobody has waited to see it.
    if (graceMs > 0)
      logger.debug(`process tree ${terminated ? "terminated" : "termination incomplete"}`, { pid });
  } catch (cause) {
    const data = { pid, cause, code: errorCode(cause), error: String(cause) };
    logger.warn("process tree termination failed", data);
  }
}

/** A child may ignore signals, or have much of its time left. */
function endChildWithApp(child: ChildProcess, isGroupLeader: boolean): void {
  const { pid } = child;
  if (pid === undefined) return;
  const hasEnded = endWithApp(() => {
    try {
      process.kill(isGroupLeader ? -pid : pid, "SIGKILL");
    } catch {
      // It ended a moment ago.
    }
  });
  child.once("exit", hasEnded);
}

const hasEnded = (child: ChildProcess): boolean => child.exitCode !== null || child.signalCode !== null;

/** Asks a child to stop and forces it when it has not ended in time. */
export async function killChild(child: ChildProcess, ms: number): Promise<void> {
  if (child.pid === undefined || hasEnded(child)) return;
  const ended = new Promise<void>((resolve) => {
    child.once("exit", () => resolve());
    child.once("close", () => resolve());
  });
  child.kill();
  if (await waitWithTimeout(ended, ms)) return;
  child.kill("SIGKILL");
  await ended;
}

/** Whether something is done within the time. Its failure is the caller's. */
export async function waitWithTimeout(pending: Promise<unknown>, ms: number): Promise<boolean> {
  const timer = new AbortController();
  const timeUp = sleep(ms, false, { signal: timer.signal }).catch(() => false);
  try {
    return await Promise.race([pending.then(() => true), timeUp]);
  } finally {
    timer.abort();
  }
}

const BROKEN_PIPE_CODES = ["EPIPE", "ECONNRESET", "ERR_STREAM_DESTROYED", "ERR_STREAM_WRITE_AFTER_END"];

/** Whether a peer went away while something was written to it. */
export const isBrokenPipe = (error: unknown): boolean => BROKEN_PIPE_CODES.includes(errorCode(error));

/** Reports a run that did not do its work, unless that was reported. Its output stays out of the report. */
export function reportRunFailure(result: ProcessRunResult, site: MainReportContext["site"]): void {
  if (result.status === "not-started" && result.reported) return;
  const message = result.status === "exited" ? `exited with code ${result.code}` : result.message;
  const code = result.status === "not-started" ? result.errno : undefined;
  reportMainError(Object.assign(new Error(message), code !== undefined && { code }), { site });
}
