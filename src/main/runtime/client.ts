/*
 * Keeps one MCP client of the Runtime open for the main process and passes tool calls and record
 * changes through it. An open goes from connection result to initialized client to record
 * subscription, and callers that arrive meanwhile share the same promise. A loss clears the open
 * client and schedules a retry with growing delays, while a call made in between may open one
 * sooner. The ticket tells current work from overtaken work, the connection epoch tells users that
 * a connection was lost, and `stale` decides whether the next open must rediscover the daemon.
 */
import type { Connection, ConnectionResult } from "@mivo/shared/bridge/contract";
import {
  callerOver,
  createRuntimeCaller,
  type RuntimeCaller,
  type RuntimeConnection,
  type ToolRequestOptions,
  type ToolResult,
} from "@mivo/shared/runtime/calling/call";
import {
  abortError,
  isOfflineError,
  isProtocolError,
  NO_ANSWER,
  runtimeErrorFromResult,
} from "@mivo/shared/runtime/calling/call-failure";
import {
  abortedByCaller,
  hasClientCode,
  isNotConnected,
  isRuntimeUnavailableHttp,
  isTimeoutError,
} from "@mivo/shared/runtime/calling/connection-errors";
import {
  connectRuntimeClient,
  createMcpClient,
  DEFAULT_REQUEST_TIMEOUT_MSEC,
  type McpClient,
} from "@mivo/shared/runtime/calling/mcp-client";
import { createRuntimeTransport, type McpNotification } from "@mivo/shared/runtime/calling/mcp-transport";
import { hasMcpSession } from "@mivo/shared/runtime/calling/tools-session";
import { type RecordChange, RecordChangeSchema } from "@mivo/shared/runtime/protocol/socket-frames";
import { toolRequest } from "@mivo/shared/runtime/protocol/tools/define";
import { recordTools } from "@mivo/shared/runtime/protocol/tools/records";
import { createBackoff } from "@mivo/shared/values/backoff";
import { z } from "zod";
import { reportMainError } from "../process/errors";
import { QUITTING_ERROR, startupExitDetail } from "./daemon-connect";
import { armDeadline, type DeadlineRecord, type PowerEpoch } from "./deadline";

/**
 * The waits run 1, 2, 4, 8 and 16 seconds, then stay at 30 until an open succeeds or `reconnect`
 * is called.
 */
const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 30_000;

type CancelSchedule = () => void;

export interface RuntimeClientOptions {
  /** The latest result of connecting to the daemon. */
  readonly connection: () => Promise<ConnectionResult>;
  /** Connects anew; asked when the known address or token no longer works. */
  readonly rediscover?: () => Promise<ConnectionResult>;
  readonly createTransport?: typeof createRuntimeTransport;
  readonly schedule?: (run: () => void, delayMs: number) => CancelSchedule;
  readonly powerEpoch?: PowerEpoch;
  /**
   * Asked anew at each check, so it may turn true, or false again, during the client's life.
   */
  readonly quitting?: () => boolean;
  readonly changed: (change: RecordChange) => void;
  /** The Runtime offers other tools than before. */
  readonly configReloaded?: () => void;
  /**
   * Called when an open client is given up, also by `reconnect` and `close`, but not for a try
   * that never got open.
   */
  readonly retired?: () => void;
  /**
   * Called after every successful open, the first included.
   */
  readonly reopened?: (connection: Connection) => void;
}

export interface RuntimeClient {
  readonly tools: RuntimeCaller;
  /** Gives the present connection up and opens another at once. */
  reconnect(): void;
  close(): Promise<void>;
}

interface OpenClient {
  readonly ticket: number;
  readonly client: McpClient;
  readonly connection: RuntimeConnection;
}

/** One try to open a client. Its stage and deadline say in a report where it failed. */
interface Attempt {
  readonly ticket: number;
  readonly startedAt: number;
  /**
   * "other" covers getting the connection result as well as the last checks after the
   * subscription.
   */
  stage: "initialize" | "subscribe_records" | "other";
  deadline: DeadlineRecord;
  /**
   * Set before the handshake, so that a try that fails halfway can still close its client.
   */
  client?: McpClient;
  /** The Runtime ended right at its start, which is reported elsewhere. */
  diedAtStart?: boolean;
}

/**
 * Rebuilt from the shape, since a plain `z.object` drops unknown keys instead of failing on them.
 */
const ChangeSchema = z.object(RecordChangeSchema.shape);

const cancelled = () => abortError("The Runtime connection was cancelled");

const unreachable = (message: string, code = "runtime_unreachable"): Error =>
  Object.assign(new TypeError(message), { code });

/** What a call fails with that the computer's sleep cut off. */
export const noAnswer = (cause: unknown): Error =>
  Object.assign(new TypeError(NO_ANSWER.message, { cause }), { code: NO_ANSWER.code });

const afterTimer = (run: () => void, delayMs: number): CancelSchedule => {
  const timer = setTimeout(run, delayMs);
  return () => clearTimeout(timer);
};

/**
 * The main process's own client of the Runtime. It opens itself again after every loss. Each try to open it has a
 * ticket; whatever belongs to an older ticket can neither send nor disturb the client of today.
 */
export function createRuntimeClient(options: RuntimeClientOptions): RuntimeClient {
  const { rediscover, createTransport = createRuntimeTransport, schedule = afterTimer } = options;
  const { powerEpoch = () => 0, quitting = () => false } = options;

  let open: OpenClient | undefined;
  let opening: Promise<OpenClient> | undefined;
  let ticket = 0;
  // Counts losses, not tries: ten failed retries raise the ticket by ten and leave this as it is.
  let connectionEpoch = 0;
  const backoff = createBackoff(FIRST_RETRY_MS, LONGEST_RETRY_MS);
  // Also the sign that a retry is pending, so it must be cleared when the retry runs or is
  // cancelled.
  let cancelRetry: CancelSchedule | undefined;
  /** Set once the known address or token has failed: the next open asks for new ones. */
  let stale: Error | undefined;
  let isClosed = false;

  const mayRun = () => !isClosed && !quitting();
  const isCurrent = (mine: number) => mine === ticket && mayRun();

  // Opening

  const openClient = async (): Promise<OpenClient> => {
    if (!mayRun()) throw new Error("main's Runtime client is closed");
    if (open) return open;
    if (opening) return opening;
    // While a retry waits after a failed address, calls fail at once with the same error. Without
    // `stale`, a call opens right away, and the timer later finds that client or joins its open.
    if (cancelRetry && stale) throw stale;
    ticket += 1;
    const attempt: Attempt = {
      ticket,
      startedAt: Date.now(),
      stage: "other",
      deadline: armDeadline(powerEpoch, Number.POSITIVE_INFINITY),
    };
    // Nothing is awaited between the checks above and this assignment, so two callers cannot start
    // two attempts.
    opening = runAttempt(attempt).catch((error) => failAttempt(attempt, error));
    return opening;
  };
  // By now `failAttempt` has handled a failed try; the catch only prevents an unhandled rejection.
  const openInBackground = () => void openClient().catch(() => {});

  const enter = (attempt: Attempt, stage: Attempt["stage"]) => {
    attempt.stage = stage;
    attempt.deadline = armDeadline(powerEpoch, DEFAULT_REQUEST_TIMEOUT_MSEC);
  };

  const runAttempt = async (attempt: Attempt): Promise<OpenClient> => {
    const result = await (stale && rediscover ? rediscover() : options.connection());
    // A `reconnect` or `close` during the wait has made this try outdated, and it must not clear
    // `stale` for a newer one.
    if (!isCurrent(attempt.ticket)) throw cancelled();
    stale = undefined;
    if ("error" in result) throw refuseConnection(attempt, result);

    const client = createMcpClient(onNotification);
    attempt.client = client;
    enter(attempt, "initialize");
    await connectRuntimeClient(client, createTransport(result, { fetch: guardedFetch(attempt.ticket) }));
    enter(attempt, "subscribe_records");
    const { connection } = createRuntimeCaller(client);
    const subscription = await connection.callTool(toolRequest(recordTools.subscribe_records, {}));
    // A tool's failure arrives as a result, not as a throw, and without the subscription no record
    // changes would come.
    if (subscription.isError) throw new Error(runtimeErrorFromResult(subscription)?.message);
    attempt.stage = "other";
    if (!isCurrent(attempt.ticket)) throw cancelled();
    // `guardedFetch` may have marked the address stale during the handshake. `retire` does nothing
    // before `open` is set, so the loss has to be caught here.
    if (stale) throw stale;

    const opened = { ticket: attempt.ticket, client, connection };
    open = opened;
    opening = undefined;
    backoff.reset();
    options.reopened?.(result);
    return opened;
  };

  const refuseConnection = (
    attempt: Attempt,
    result: Extract<ConnectionResult, { readonly error: string }>,
  ): Error => {
    attempt.diedAtStart = startupExitDetail(result) !== undefined;
    const isExhausted = result.code === "out_of_resources";
    const error = unreachable(result.error, isExhausted ? result.code : undefined);
    // Connecting anew would only ask the person for the same thing again.
    const isFinal = result.error === QUITTING_ERROR || result.code === "credential_store_denied";
    // When `stale` stays unset, the next open uses `connection()` and does not rediscover.
    if (rediscover && !isFinal) stale = error;
    return error;
  };

  const failAttempt = (attempt: Attempt, error: unknown): never => {
    attempt.client?.close();
    // An overtaken try closes its own client and stops here; `opening` and the retry belong to its
    // successor.
    if (!isCurrent(attempt.ticket)) throw error;
    opening = undefined;
    attempt.deadline.markFired();
    retryLater();
    if (!attempt.diedAtStart) reportAttempt(attempt, error);
    throw attempt.deadline.interrupted(error) ? noAnswer(error) : error;
  };

  const reportAttempt = (attempt: Attempt, error: unknown) => {
    const { deadline, stage, ticket: generation, startedAt } = attempt;
    // Read once, so that the reported epoch and the comparison agree.
    const epoch = powerEpoch();
    const isOffline =
      deadline.interrupted(error) ||
      isNotConnected(error) ||
      isOfflineError(error) ||
      isRuntimeUnavailableHttp(error);
    // After a 401 during the try, `stale` names the lost connection, where `error` may only show
    // what followed from it.
    reportMainError(stale ?? error, {
      site: "main.runtime.open",
      ...(isOffline && { expected: "offline" }),
      runtimeOpen: {
        stage,
        generation,
        elapsed_ms: Math.max(0, Date.now() - startedAt),
        captured_power_epoch: deadline.epoch,
        current_power_epoch: epoch,
        power_event_observed: epoch !== deadline.epoch,
      },
    });
  };

  const retryLater = () => {
    // One pending retry is enough; a second loss neither adds a timer nor lengthens the wait.
    if (!mayRun() || cancelRetry) return;
    cancelRetry = schedule(() => {
      // Cleared before opening, or `openClient` would take the retry for still pending and throw
      // `stale`.
      cancelRetry = undefined;
      openInBackground();
    }, backoff.next());
  };

  const onNotification = ({ method, params }: McpNotification) => {
    if (method === "notifications/tools/list_changed") options.configReloaded?.();
    if (method !== "notifications/runtime/record_changed") return;
    // A change that does not fit the schema is dropped without an error.
    const change = ChangeSchema.safeParse(params);
    if (change.success) options.changed(change.data);
  };

  // Losing

  const forget = (): McpClient | undefined => {
    const lost = open?.client;
    open = undefined;
    opening = undefined;
    if (lost) options.retired?.();
    return lost;
  };

  const retire = (mine: number, movesEpoch = true) => {
    // Several requests often fail together. The first one retires the client, and the rest find no
    // match here, so the epoch moves once.
    if (open?.ticket !== mine) return;
    if (movesEpoch) connectionEpoch += 1;
    const lost = forget();
    retryLater();
    lost?.close();
  };

  const markStale = (mine: number) => {
    if (rediscover && isCurrent(mine)) stale = unreachable("Runtime connection lost");
  };

  const guardedFetch =
    (mine: number) =>
    async (url: string | URL, init?: RequestInit): Promise<Response> => {
      // Stops a request of an old ticket before it is sent.
      if (!isCurrent(mine)) throw cancelled();
      // The one request that stays open and brings the Runtime's notifications.
      const isEventStream = (init?.method ?? "GET") === "GET";
      let response: Response;
      try {
        response = await fetch(url, init);
      } catch (error) {
        // An aborted request says nothing about the daemon. For other requests than the event
        // stream only `stale` is set, because `callTool` retires the client itself.
        if (!init?.signal?.aborted && isOfflineError(error)) {
          markStale(mine);
          if (isEventStream) retire(mine);
        }
        throw error;
      }
      if (response.status === 401) markStale(mine);
      // In MCP, a 404 to a request that carries a session id means that the session has ended.
      const isSessionGone = response.status === 404 && hasMcpSession(init);
      if (isSessionGone || (isEventStream && !response.ok)) retire(mine);
      return response;
    };

  // Calling

  const callTool = async (
    request: Parameters<RuntimeConnection["callTool"]>[0],
    callOptions?: ToolRequestOptions,
  ): Promise<ToolResult> => {
    const used = await openClient();
    // Armed after the open, so waiting for a connection does not use up the call's time.
    const deadline = armDeadline(powerEpoch, callOptions?.timeout ?? DEFAULT_REQUEST_TIMEOUT_MSEC);
    try {
      return await used.connection.callTool(request, callOptions);
    } catch (error) {
      if (!abortedByCaller(callOptions?.signal)) deadline.markFired();
      const isInterrupted = deadline.interrupted(error);
      if (!isProtocolAnswer(error)) {
        // A time-out on an awake computer replaces the client but keeps the epoch; other losses,
        // and time-outs that sleep caused, move it.
        retire(used.ticket, !isTimeoutError(error) || isInterrupted);
        // Needed when `retire` did nothing because a newer client is already open.
        used.client.close();
      }
      throw isInterrupted ? noAnswer(error) : error;
    }
  };

  openInBackground();
  return {
    tools: callerOver({
      connectionEpoch: () => connectionEpoch,
      callTool,
      listTools: async () => (await openClient()).connection.listTools?.(),
    }),
    reconnect() {
      if (isClosed) return;
      cancelRetry?.();
      cancelRetry = undefined;
      backoff.reset();
      stale = undefined;
      // Moved before the old client is closed, so its late failures count as outdated.
      // `openClient` then takes another: ticket 1 is followed by 3.
      ticket += 1;
      connectionEpoch += 1;
      forget()?.close();
      openInBackground();
    },
    async close() {
      // Set first, so that a try still under way fails without a retry or a report. `close` does
      // not wait for it.
      isClosed = true;
      connectionEpoch += 1;
      cancelRetry?.();
      cancelRetry = undefined;
      forget()?.close();
    },
  };
}

/** Whether the protocol itself answered, a refusal or its own time-out: the connection still works. */
const isProtocolAnswer = (error: unknown): boolean =>
  isProtocolError(error) || hasClientCode(error, "REQUEST_TIMEOUT");
