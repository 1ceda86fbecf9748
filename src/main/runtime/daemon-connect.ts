import { randomBytes } from "node:crypto";
import { homedir } from "node:os";
import {
  type Connection,
  type ConnectionProgress,
  ConnectionProgressSchema,
  type ConnectionResult,
} from "@mivo/shared/bridge/contract";
import { redactText } from "@mivo/shared/redaction/report-redact";
import { z } from "zod";
import {
  type ResourceKind,
  reportMainError,
  resourceKindOfCode,
  resourceKindOfExitCode,
} from "../process/errors";
import { CANCELLED, type ProcessRunner, type ProcessRunResult } from "../process/runner";
import { parseToolLines, readToolFailures, type ToolFailure } from "./tool-lines";

type ConnectionFailure = Exclude<ConnectionResult, Connection>;

/** Answers everything that would need the Runtime once Mivo quits. */
export const QUITTING_ERROR = "Mivo is quitting";
export const QUITTING: ConnectionFailure = { error: QUITTING_ERROR };

const CREDENTIALS_DENIED: ConnectionFailure = {
  error: "Access to the OS credential store was denied",
  code: "credential_store_denied",
};

const RESOURCE_ERRORS: Readonly<Record<ResourceKind, string>> = {
  disk: "the computer is out of disk space",
  memory: "the computer is low on memory",
};

const outOfResources = (resource: ResourceKind): ConnectionFailure => ({
  error: RESOURCE_ERRORS[resource],
  code: "out_of_resources",
  resource,
});

/** How the tool ended before it had told of any progress. */
export interface StartupExit {
  readonly exit_code: number | null;
  readonly stderr_tail: string;
}

// Kept apart from the results, so that it cannot reach the page with them.
const startupExits = new WeakMap<object, StartupExit>();

export const startupExitDetail = (result: ConnectionResult): StartupExit | undefined =>
  startupExits.get(result);

const FAILURES: Readonly<Record<Exclude<ToolFailure["code"], "out_of_resources">, ConnectionFailure>> = {
  credential_store_denied: CREDENTIALS_DENIED,
  folder_not_writable: { error: "Mivo is not allowed to write to its data folder" },
  store_newer: { error: "A newer version of Mivo has used this data" },
};

/**
 * Proves to a running daemon that it was started by this process, which alone may act as the person there. It stands in
 * no file, because coworkers can read whatever the person can.
 */
const OWNER_KEY = randomBytes(32).toString("hex");

type OnProgress = (state: ConnectionProgress) => void;

/** Opens the account file with the key that the Runtime hands over. */
export interface AccountUnlock {
  readonly unlock: (key: Buffer, onProgress: OnProgress, signal: AbortSignal) => Promise<void>;
  readonly signal: AbortSignal;
}

/** Joins the running daemon, or starts one, and says how it is reached. Every failure is a result. */
export async function connectDaemon(
  command: string,
  run: ProcessRunner,
  onProgress: OnProgress = () => {},
  account?: AccountUnlock,
): Promise<ConnectionResult> {
  let phase: ConnectionProgress | undefined;
  let key: Buffer | undefined;
  const setProgress = (state: ConnectionProgress) => {
    phase = state;
    onProgress(state);
  };
  const readProgress = progressReader(setProgress);
  const result = await run(command, ["daemon", "connect", "--json"], {
    stdin: OWNER_KEY,
    mayLeaveStdin: true,
    onOutput: (chunk, stream) => {
      if (stream === "stderr") readProgress(chunk);
    },
    ...(account && {
      onKey: (received) => {
        key = received;
      },
    }),
  });
  const connection = readResult(command, result, phase);
  if ("error" in connection || !account) return connection;
  return (await unlockAccount(account, key, setProgress)) ?? connection;
}

function readResult(
  command: string,
  result: ProcessRunResult,
  phase: ConnectionProgress | undefined,
): ConnectionResult {
  switch (result.status) {
    case "not-started": {
      const resource = resourceKindOfCode(result.errno);
      if (resource) return outOfResources(resource);
      return result.notFound
        ? failure(`mivo was not found at "${command}"`)
        : failure(`mivo could not be started: ${result.message}`);
    }
    case "failed":
      return result.message === CANCELLED
        ? QUITTING
        : failure(`mivo daemon connect failed: ${result.message}`);
    case "exited":
      return result.code === 0
        ? parseConnectOutput(result.stdout)
        : readFailedExit(result.code, result.stderr, phase);
  }
}

const MAX_ERROR_CHARACTERS = 4096;

const scrubbed = (text: string): string => redactText(text, homedir());

const failure = (error: string): ConnectionFailure => ({
  error: scrubbed(error).slice(0, MAX_ERROR_CHARACTERS),
});

const ConnectProgressSchema = z.object({ state: ConnectionProgressSchema });

/** Reads the progress out of an error stream that comes in pieces. */
function progressReader(onProgress: OnProgress): (chunk: string) => void {
  let rest = "";
  return (chunk) => {
    const lines = (rest + chunk).split("\n");
    rest = lines.pop() ?? "";
    for (const line of parseToolLines(lines, "main.connect.progress")) {
      const progress = ConnectProgressSchema.safeParse(line).data;
      if (progress) onProgress(progress.state);
    }
  };
}

const TEXT_LINES = 10;
const TEXT_CHARACTERS = 3500;
const TAIL_LINES = 3;
const TAIL_CHARACTERS = 1100;

const lastLines = (text: string, lines: number, characters: number): string =>
  text.split("\n").slice(-lines).join("\n").slice(-characters);

function readFailedExit(
  code: number | null,
  stderr: string,
  phase: ConnectionProgress | undefined,
): ConnectionFailure {
  const failures = readToolFailures(stderr, "main.connect.denied");
  const exhausted = failures.find((failure) => failure.code === "out_of_resources");
  const resource = exhausted?.resource ?? resourceKindOfExitCode(code);
  if (resource) return outOfResources(resource);
  const other = failures.find((failure) => failure.code !== "out_of_resources");
  if (other) return FAILURES[other.code];

  const output = scrubbed(stderr).trim();
  const text = lastLines(output, TEXT_LINES, TEXT_CHARACTERS);
  const during = phase ? ` phase=${phase}` : "";
  const error = `mivo daemon connect failed${during} with exit code ${code}${text && `: ${text}`}`;
  const result: ConnectionFailure = { error };
  if (!phase) startupExits.set(result, { exit_code: code, stderr_tail: reportTail(output) });
  return result;
}

const ADDRESS = /[a-z][a-z0-9+.-]{0,31}:\/\/[^\s"'<>]*/gi;
const HOME_FOLDER = /(?:[a-z]:)?[\\/]+(?:Users|home)[\\/]+[^\\/\s"'<>]+/gi;

/** What a problem report may tell of the tool's last words. */
const reportTail = (output: string): string =>
  lastLines(output.replace(ADDRESS, "[url]").replace(HOME_FOLDER, "[home]"), TAIL_LINES, TAIL_CHARACTERS);

const ConnectOutputSchema = z.object({
  url: z.string().regex(/^http:\/\/127\.0\.0\.1:\d+$/),
  token: z.string().min(1),
});

export function parseConnectOutput(stdout: string): ConnectionResult {
  const site = "main.connect.parse";
  let output: unknown;
  try {
    output = JSON.parse(stdout);
  } catch {
    // The parser's own message would quote the output, and with it the token.
    const error = "mivo daemon connect printed output that is not JSON";
    reportMainError(new Error(error), { site });
    return { error };
  }
  const connection = ConnectOutputSchema.safeParse(output);
  if (connection.success) return connection.data;
  reportMainError(connection.error, { site });
  return { error: "mivo daemon connect printed JSON without a valid url and token" };
}

/** Gives why the account file stays closed, or nothing when it is open. */
async function unlockAccount(
  { unlock, signal }: AccountUnlock,
  key: Buffer | undefined,
  onProgress: OnProgress,
): Promise<ConnectionFailure | undefined> {
  if (signal.aborted) return QUITTING;
  if (!key) return CREDENTIALS_DENIED;
  try {
    await unlock(key, onProgress, signal);
    return signal.aborted ? QUITTING : undefined;
  } catch {
    return signal.aborted ? QUITTING : CREDENTIALS_DENIED;
  }
}
