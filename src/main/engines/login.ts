/*
 * Picks the command for an engine's action, runs it through one of the runners and turns its
 * ending into an EngineResult. Cursor's login and status branch off to runCursorAuth, which reads
 * JSON lines from stdout; the rest goes through resolveCommand. While a followed login runs, the
 * listener gets the whole excerpt so far with each chunk, and a reply sets hasSubmitted, which
 * later decides how Antigravity's stderr is read. A result with `ok` true still needs its `code`
 * looked at.
 */
import {
  AntigravitySignInExpirySchema,
  AntigravitySignInRefusalSchema,
} from "@mivo/shared/engines/antigravity-sign-in";
import { CursorLoginUrlSchema, type EngineLaunch, type EngineResult } from "@mivo/shared/engines/contract";
import type { EngineId } from "@mivo/shared/records/product-fields";
import { parseJson } from "@mivo/shared/values/json";
import { z } from "zod";
import { reportMainError } from "../process/errors";
import {
  CANCELLED,
  type ProcessRunner,
  type ProcessRunResult,
  type Reply,
  type RunOptions,
  reportRunFailure,
} from "../process/runner";
import {
  cursorAgentInstalled,
  type EngineAction,
  type EngineCommand,
  engineCommandFor,
  engineCommandTimeout,
} from "./commands";
import { installFailureDetail } from "./install";
import type { PlatformFamily } from "./sources";
import { renderTerminalText } from "./terminal-text";

// Runs an AI app's own commands, and reads how they ended.

/** Hears what a sign-in has said so far, with a way to answer it where there is one. */
export type LoginListener = (output: string, reply?: Reply) => void;

export interface CommandRunners {
  /** The Runtime's command-line tool. */
  readonly tool: string;
  /** Runs in the environment of the Runtime. */
  readonly runtime: ProcessRunner;
  /** Runs OpenCode as Mivo has set it up; it may ask more than once. */
  readonly openCode: ProcessRunner;
  /** Runs what installers left in their usual folders. */
  readonly engine: ProcessRunner;
}

/**
 * `environment` serves here only to choose the command; what the process itself sees is up to its
 * runner.
 */
export interface CommandContext {
  readonly runners: CommandRunners;
  readonly platform: PlatformFamily;
  readonly environment: NodeJS.ProcessEnv;
  readonly log: (line: string) => void;
}

interface CommandRequest {
  readonly action: EngineAction;
  readonly engine: EngineId;
  /** The command under which the Runtime found the app. */
  readonly launch?: EngineLaunch | undefined;
  readonly onOutput?: LoginListener | undefined;
  /** Gives a sign-in up. */
  readonly signal?: AbortSignal | undefined;
}

const HEAD = 8000;
const TAIL = 8000;

/** Keeps the beginning and the end of a text that grows. */
function createExcerpt(): (chunk: string) => string {
  let head = "";
  let tail = "";
  return (chunk) => {
    // Falls to 0 once the head is full, and from then on whole chunks go to the tail. With 7990
    // characters in the head, a chunk of 30 gives 10 to the head and 20 to the tail.
    const missing = HEAD - head.length;
    head += chunk.slice(0, missing);
    tail = (tail + chunk.slice(missing)).slice(-TAIL);
    // Returns the whole excerpt and not just the new chunk; nothing marks the place where the
    // middle was dropped.
    return head + tail;
  };
}

/** The apps whose sign-in the person follows here. */
const isFollowable = (engine: EngineId): boolean =>
  engine === "antigravity" || engine === "claude" || engine === "copilot";

function resolveCommand(
  { runners, platform, environment }: CommandContext,
  { action, engine, launch }: CommandRequest,
): (EngineCommand & { readonly run: ProcessRunner }) | null {
  const isInstalled = cursorAgentInstalled(environment);
  const known = engineCommandFor(action, engine, platform, isInstalled, environment);
  if (!known) return null;
  // Must come before `launch` is looked at: an install command is not one of the app's own and
  // must not be run under the app's path.
  if (action === "install") return { ...known, run: runners.engine };
  // "mivo" is only a name for the Runtime's tool, whose real path is in the runners. `launch`
  // plays no part here.
  if (known.command === "mivo") return { command: runners.tool, args: known.args, run: runners.runtime };
  const run = { opencode: runners.openCode, codex: runners.runtime }[engine as string] ?? runners.engine;
  if (launch?.command_path === undefined) return { ...known, run };
  // The launch arguments come first: a launch of `node` with `app.js` and a known argument `login`
  // give `node app.js login`.
  return { command: launch.command_path, args: [...(launch.command_args ?? []), ...known.args], run };
}

/** Runs the command of an AI app for an action. Never fails. */
export async function runEngineCommand(
  context: CommandContext,
  request: CommandRequest,
): Promise<EngineResult> {
  const { action, engine, onOutput, signal } = request;
  const { log } = context;
  if (engine === "cursor" && action !== "install")
    return runCursorAuth(context.runners, action, log, onOutput, signal);
  const resolved = resolveCommand(context, request);
  if (!resolved) return { ok: false, error: "unsupported" };

  const { command, args, run } = resolved;
  const isLogin = action === "login";
  // OpenCode's login is followed only when the caller also brought a signal to give it up with.
  const isFollowed = isLogin && (isFollowable(engine) || (engine === "opencode" && signal !== undefined));
  let hasSubmitted = false;
  const follow = (listener: LoginListener): RunOptions["onOutput"] => {
    // One excerpt serves both streams, in the order in which their chunks arrive.
    const excerpt = createExcerpt();
    return (chunk, _stream, reply) => {
      const text = excerpt(chunk);
      // OpenCode's text is rendered from the raw excerpt each time, because a later chunk may move
      // the cursor and rewrite lines that were already shown.
      listener(engine === "opencode" ? renderTerminalText(text) : text, (answer) => {
        // Set before the answer is sent, so that the ending is judged as one that followed a code.
        hasSubmitted = true;
        reply(answer);
      });
    };
  };
  const result = await run(command, args, {
    timeoutMs: engineCommandTimeout(action, engine),
    ...(signal && { signal, waitForExit: true }),
    ...(isLogin && engine === "antigravity" && { gentleAbort: true }),
    ...(isFollowed && onOutput && { onOutput: follow(onOutput) }),
  });

  const failed = action === "install" && !(result.status === "exited" && result.code === 0);
  // `detail` is false unless an install failed, and spreading false into a result adds nothing.
  const detail = failed && { detail: installFailureDetail(log, [command, ...args], result) };
  if (result.status !== "exited") {
    if (isWorthReporting(result, action, signal)) reportRunFailure(result, "main.engine.run");
    log(`Mivo: ${engine} ${action} did not finish: ${result.message}`);
    return { ok: false, error: "failed", ...detail };
  }
  const { code, stderr } = result;
  const refusal = isLogin && engine === "antigravity" ? antigravityEnd(code, stderr, hasSubmitted) : null;
  if (refusal !== null) {
    log(`Mivo: antigravity login ${refusal === "expired" ? refusal : `ended with ${refusal}`}`);
    return { ok: false, error: refusal };
  }
  // For `status` a code other than 0 is an answer and not a failure, so it is neither reported nor
  // logged; the caller still gets it.
  if (code !== 0 && action !== "status") {
    // Somebody who leaves a list of questions has done nothing wrong.
    if (!(isLogin && engine === "opencode")) reportRunFailure(result, "main.engine.run");
    log(`Mivo: ${engine} ${action} exited with code ${code}`);
  }
  return { ok: true, code, ...detail };
}

function isWorthReporting(
  result: Exclude<ProcessRunResult, { readonly status: "exited" }>,
  action: EngineAction,
  signal: AbortSignal | undefined,
): boolean {
  // Asking for the status of an app that is not there is ordinary, so a command that was not found
  // goes unreported then.
  if (result.status === "not-started") return !(action === "status" && result.notFound);
  // Both must hold: a run that failed for another reason is still reported, even if the signal was
  // aborted as well.
  return !(signal?.aborted && result.message === CANCELLED);
}

/** The objects that a program wrote among its other lines. */
const jsonLines = (text: string): readonly unknown[] =>
  text
    .split(/\r?\n/)
    .filter((line) => line.startsWith("{"))
    .map((line) => parseJson(line));

/** How Antigravity's sign-in says that it failed; null when it says nothing of the kind. */
function antigravityEnd(code: number | null, stderr: string, hasSubmitted: boolean) {
  const lines = jsonLines(stderr);
  // Before any code was submitted only an expiry can be meant, and it counts only with an exit
  // code. Refusals are looked for only after a submission.
  if (!hasSubmitted) {
    const isExpired = lines.some((line) => AntigravitySignInExpirySchema.safeParse(line).success);
    return code !== null && isExpired ? "expired" : null;
  }
  if (code !== 1) return null;
  // Takes the first refusal with a code that is not empty; lines of another shape yield undefined
  // and are passed over.
  return lines.map((line) => AntigravitySignInRefusalSchema.safeParse(line).data?.code).find(Boolean) ?? null;
}

const CursorAuthFrameSchema = z.discriminatedUnion("type", [
  z.object({ auth: z.literal("cursor_sdk"), type: z.literal("login_url"), url: CursorLoginUrlSchema }),
  z.object({
    auth: z.literal("cursor_sdk"),
    type: z.literal("status"),
    status: z.enum(["signed_in", "signed_out"]),
  }),
  z.object({ auth: z.literal("cursor_sdk"), type: z.literal("error"), message: z.string() }),
]);
type CursorAuthFrame = z.infer<typeof CursorAuthFrameSchema>;

/**
 * Bounds what is held of a line whose end has not come yet, so that output without line breaks
 * cannot grow without limit.
 */
const MAX_LINE = 8192;

function readCursorFrame(line: string): CursorAuthFrame | undefined {
  // Plain lines are passed over in silence and a broken object is reported. Valid JSON of another
  // shape gives undefined without a report.
  if (!line.startsWith("{")) return undefined;
  const value = parseJson(line);
  if (value === undefined)
    reportMainError(new Error("Invalid Cursor SDK auth frame"), { site: "main.engine.cursor-auth" });
  return CursorAuthFrameSchema.safeParse(value).data;
}

/** Signs in to Cursor or asks whether someone is; only the address of its sign-in page is passed on. */
export async function runCursorAuth(
  { tool, runtime }: Pick<CommandRunners, "tool" | "runtime">,
  action: Exclude<EngineAction, "install">,
  log: (line: string) => void,
  onOutput?: LoginListener,
  signal?: AbortSignal,
): Promise<EngineResult> {
  let rest = "";
  const follow: RunOptions["onOutput"] = (chunk, stream) => {
    if (stream !== "stdout") return;
    const lines = (rest + chunk).split("\n");
    // The last piece has no line break yet and waits for the next chunk: `{"auth":` is held until
    // the rest of its line arrives. After a complete line the piece is empty.
    rest = (lines.pop() ?? "").slice(-MAX_LINE);
    for (const line of lines) {
      const frame = readCursorFrame(line);
      if (frame?.type === "login_url") onOutput?.(frame.url);
    }
  };
  const result = await runtime(tool, ["harness", action, "cursor", "--json"], {
    timeoutMs: engineCommandTimeout(action, "cursor"),
    ...(action === "login" && { onOutput: follow }),
    ...(signal && { signal, waitForExit: true }),
  });
  if (result.status === "exited" && result.code === 0) {
    // Reads the collected stdout again, so a last frame without a line break counts too. The
    // latest status or error wins; an error after a status therefore makes the action fail.
    const end = result.stdout
      .split("\n")
      .map(readCursorFrame)
      .findLast((frame) => frame !== undefined && frame.type !== "login_url");
    // Being signed out is a proper answer with code 1, told apart from a command that broke, which
    // gives `ok` false.
    if (end?.type === "status") return { ok: true, code: end.status === "signed_in" ? 0 : 1 };
  }
  log(`Mivo: Cursor ${action} did not finish`);
  return { ok: false, error: "failed" };
}
