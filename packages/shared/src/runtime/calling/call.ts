import type { z } from "zod";
import { runtimeCallBreadcrumb } from "../../report/activity";
import { correlationIdOf, type TracedCaller } from "../../report/call-diagnostics";
import type { RecordConflict } from "../../report/contract";
import { type HandledContext, reportHandledError } from "../../report/handled";
import { refusedFieldPath } from "../../report/refusals";
import { schemaPaths } from "../../report/schema-paths";
import { untilAborted } from "../../values/until-aborted";
import { isRelayRetryCode, type RuntimeErrorData, readOnlyRefusal } from "../protocol/errors";
import type { NoOtherArguments, RuntimeTool, ToolArgumentsOf, ToolOutput } from "../protocol/tools/define";
import { toolRequest } from "../protocol/tools/define";
import { appScopeArgument } from "./app-scope";
import {
  isAbortError,
  isTransportFailure,
  NO_ANSWER,
  refusalOf,
  runtimeErrorFromResult,
  toRuntimeError,
} from "./call-failure";
import { callContext, callFailureContext, schemaFailure, wakeTimeoutContext } from "./call-report";
import {
  abortedByCaller,
  type ConnectionLossTracker,
  type ConnectionWatch,
  connectionLossTracker,
  isLostRecordConnection,
  isNotConnected,
  isTimeoutError,
  protocolError,
} from "./connection-errors";
import {
  type ClientSide,
  historyToolSupport,
  type ToolArguments,
  type ToolLister,
  toolArgumentsFor,
  toolArgumentsNow,
} from "./history-provenance";
import type { McpClient } from "./mcp-client";
import { runtimePort } from "./port";
import { confirmWakeFromStamps, pagePowerEpoch } from "./power-epoch";
import { retryAfterOf, retryRelayRateLimit } from "./relay-wait";

/** What a tool answered: a refusal whole, otherwise its structured content alone. */
export interface ToolResult {
  readonly isError?: boolean;
  readonly structuredContent?: unknown;
  readonly content?: unknown;
  readonly _meta?: unknown;
}

export interface ToolRequestOptions {
  readonly signal?: AbortSignal;
  /** Milliseconds until the request counts as failed. */
  readonly timeout?: number;
}

/** One connection to the Runtime. Only what opens and watches it sends by itself: everybody else has a caller. */
export interface RuntimeConnection extends ConnectionWatch, TracedCaller, ToolLister {
  callTool(
    request: { readonly name: string; readonly arguments: ToolArguments },
    options?: ToolRequestOptions,
  ): Promise<ToolResult>;
  readonly runtimeVersion?: string;
  /** A caller of the current connection, or of a fresh one; null when none can be had. */
  reconnect?(): Promise<RuntimeCaller | null>;
  /** Replaces a connection that went quiet across a sleep; null where there is nothing to recover. */
  recoverAfterWake?(stillConnected: boolean): Promise<RuntimeCaller | null> | null;
}

/** What only one call needs. What is always true of a tool stands in its entry. */
export interface RuntimeCallOptions extends ToolRequestOptions {
  /** Asked before everything that is sent. */
  readonly canDispatch?: () => boolean;
  /** Leaves the report of a failure, or of this one, to whoever called, who finds it in the result. */
  readonly deferRefusalReport?: boolean | ((error: RuntimeErrorData) => boolean);
  /** Leaves waiting for the relay to whoever called. */
  readonly refreshBeforeRelayRetry?: boolean;
  /** Sends a `records_get` that found no connection a second time at once. */
  readonly retryLocalRecordFetch?: boolean;
  /** The AI app that the call is about, where its arguments name it otherwise. */
  readonly harnessAdapter?: string | undefined;
}

/** The one way in which Mivo calls a tool of the Runtime. */
export interface RuntimeCaller {
  /** Whatever goes wrong comes back as a value, reported where it is a fault. */
  call<Tool extends RuntimeTool, Given extends ToolArgumentsOf<Tool>>(
    tool: Tool,
    given: Given & NoOtherArguments<Given, Tool>,
    options?: RuntimeCallOptions,
  ): Promise<RuntimeCallResult<ToolOutput<Tool>>>;
  readonly connection: RuntimeConnection;
}

export interface RuntimeCallFailure {
  readonly ok: false;
  readonly error: RuntimeErrorData;
  /** The tool and the code, and the fields of a reply that did not fit its schema. */
  readonly diagnostic?: string;
  readonly retryAfterMs?: number;
  /** The Runtime has certainly not accepted the message. */
  readonly definitiveRefusal?: boolean;
  /** Nothing was sent, because `canDispatch` said so. */
  readonly dispatchSkipped?: true;
  /** What went wrong, where that was not reported. */
  readonly cause?: unknown;
  /** Reports the failure, which was left to whoever called. */
  readonly report?: (recordConflict?: RecordConflict) => void;
}

export type RuntimeCallResult<T> = { readonly ok: true; readonly data: T } | RuntimeCallFailure;

/** Answers a call whose reply makes no sense. */
export const RUNTIME_UNEXPECTED_RESULT: RuntimeErrorData = {
  code: "internal_error",
  message: "The Runtime returned an unexpected result",
};

/** Answers a message of which nobody knows whether it arrived. */
export const DELIVERY_UNCONFIRMED: RuntimeErrorData = {
  code: "delivery_uncertain",
  message: "Delivery is unconfirmed",
};

/** Stands for a dispatch that `canDispatch` did not allow; it never leaves this file. */
const DISPATCH_SKIPPED = new Error("Runtime dispatch skipped");

/** The caller over a connection. */
export const callerOver = (connection: RuntimeConnection): RuntimeCaller => ({
  connection,
  call: (tool, given, options) => callRuntimeTool(connection, tool, given, options),
});

/** The caller of a connected client. */
export const createRuntimeCaller = (client: McpClient): RuntimeCaller => callerOver(connectionOf(client));

function connectionOf(client: McpClient): RuntimeConnection {
  const runtimeVersion = client.version();
  return {
    ...(runtimeVersion !== undefined && { runtimeVersion }),
    requestId: (args) => client.sentCall(args)?.id,
    async correlationId(args) {
      const call = client.sentCall(args);
      return call && correlationIdOf(call.sessionId, call.id);
    },
    listTools: client.listTools,
    async callTool(request, options) {
      const result = await client.callTool(request.name, request.arguments, options);
      if (result.isError) return result;
      return result.structuredContent === undefined ? {} : { structuredContent: result.structuredContent };
    },
  };
}

/** One call on its way. */
export interface Call {
  readonly tool: RuntimeTool;
  readonly options: RuntimeCallOptions;
  /** Where a report says that it failed. */
  readonly site: string;
  /** It only gets an AI app ready, and nobody waits for that. */
  readonly isIdleResume: boolean;
  readonly startedAt: number;
  readonly startedAtWallClock: number;
  /** Counts sleeps and wakes: a call never repeats itself across one. */
  readonly powerEpoch: number;
  readonly note: (code: string, field?: string | null) => void;
  /** The arguments as they were sent: this very object identifies the request. */
  sent: ToolArguments;
  connection: RuntimeConnection;
  loss: ConnectionLossTracker;
  /** Whether the one further dispatch that a failed call may have was used. */
  isRepeated: boolean;
  failedAt: number;
  failedAtWallClock: number;
}

async function callRuntimeTool<Tool extends RuntimeTool, Given extends ToolArgumentsOf<Tool>>(
  connection: RuntimeConnection,
  tool: Tool,
  given: Given & NoOtherArguments<Given, Tool>,
  options: RuntimeCallOptions = {},
): Promise<RuntimeCallResult<ToolOutput<Tool>>> {
  const refusal = readOnlyRefusal(runtimePort().isReadOnly());
  if (refusal !== null) return refusal;
  const { arguments: args } = toolRequest(tool, given);
  const isIdleResume = args.warm === true;
  const now = Date.now();
  const call: Call = {
    tool,
    options,
    site: `runtime.${tool.name}${isIdleResume ? "-idle" : ""}`,
    isIdleResume,
    startedAt: performance.now(),
    startedAtWallClock: now,
    powerEpoch: pagePowerEpoch(),
    note: runtimeCallBreadcrumb(tool.name, args, now),
    sent: args,
    connection,
    loss: connectionLossTracker(connection),
    isRepeated: false,
    failedAt: 0,
    failedAtWallClock: 0,
  };
  let retryAfterMs: number | undefined;
  try {
    const client = clientSide();
    call.sent =
      toolArgumentsNow(connection, tool, args, client) ??
      (await toolArgumentsFor(connection, tool, args, client));
    call.loss = connectionLossTracker(connection);
    const result = await retryRelayRateLimit(
      await dispatchOrRecover(call),
      () => dispatch(call),
      options.signal,
      options.refreshBeforeRelayRetry,
    );
    if (result.isError) {
      retryAfterMs = retryAfterOf(result);
      throw refusalError(call, result);
    }
    const schema = tool.output();
    const reply = schema.safeParse(result.structuredContent);
    if (!reply.success) return unreadableReply(call, reply.error, schema);
    call.note("ok");
    return { ok: true, data: reply.data as ToolOutput<Tool> };
  } catch (failure) {
    if (failure === DISPATCH_SKIPPED)
      return { ok: false, error: RUNTIME_UNEXPECTED_RESULT, dispatchSkipped: true };
    return failedCall(call, failure, retryAfterMs);
  }
}

const clientSide = (): ClientSide => ({
  ...runtimePort(),
  appScope: appScopeArgument,
  reportToolListFailure(error) {
    // A lost connection is no fault of the list.
    if (!isNotConnected(error)) reportHandledError(error, { site: "runtime.history-provenance" });
  },
});

/** Whether it delivers a message that may be sent again, as its key says which one it is. */
const isKeyedMessage = ({ tool, sent }: Call): boolean =>
  tool.message === "further" && sent.key !== undefined;

/** Asks ahead of the first message what this connection's Runtime takes with one. */
export const prepareToSend = ({ connection }: RuntimeCaller): void =>
  void historyToolSupport(connection, clientSide());

// Sending

async function sendOnce(call: Call): Promise<ToolResult> {
  const { tool, connection, sent, options } = call;
  if (options.canDispatch?.() === false) throw DISPATCH_SKIPPED;
  if (tool.message === "further" && runtimePort().isLocalHost() === false) call.note("pending");
  const { signal, timeout } = options;
  const request = { ...(signal && { signal }), ...(timeout !== undefined && { timeout }) };
  try {
    return await connection.callTool({ name: tool.name, arguments: sent }, request);
  } catch (failure) {
    call.failedAt = performance.now();
    call.failedAtWallClock = Date.now();
    throw failure;
  }
}

/** Whether nothing has happened since the call began that forbids to send it again. */
const mayRepeat = ({ isRepeated, powerEpoch, options }: Call): boolean =>
  !isRepeated && pagePowerEpoch() === powerEpoch && !options.signal?.aborted;

/** Sends the call; a record read that found no connection at all is sent once more at once. */
async function dispatch(call: Call): Promise<ToolResult> {
  try {
    return await sendOnce(call);
  } catch (failure) {
    const foundNobody = failure instanceof TypeError && failure.message === "Failed to fetch";
    const isMeant = call.tool.readsRecord && call.options.retryLocalRecordFetch === true;
    if (!foundNobody || !isMeant || !mayRepeat(call) || call.loss.lost()) throw failure;
    call.isRepeated = true;
    return sendOnce(call);
  }
}

async function dispatchOrRecover(call: Call): Promise<ToolResult> {
  try {
    return await dispatch(call);
  } catch (failure) {
    const replacement = failure === DISPATCH_SKIPPED ? null : await replacementFor(call, failure);
    if (replacement === null) throw failure;
    call.connection = replacement;
    call.loss = connectionLossTracker(replacement);
    call.isRepeated = true;
    // Only reads come here, and their arguments are the same for every connection.
    return sendOnce(call);
  }
}

/** The connection over which the failed call may be sent again, or null. */
async function replacementFor(call: Call, failure: unknown): Promise<RuntimeConnection | null> {
  const { tool, connection, options } = call;
  const isRead = tool.retryableRead === true;
  const isTimeout = isTimeoutError(failure);
  const isLost = call.loss.lost();
  const looksAlive = isTimeout && !isLost && connection.connectionState?.() === "connected";

  if (looksAlive && !isRead && !tool.begunAnewByCaller)
    await confirmWakeFromStamps(call.startedAt, call.startedAtWallClock);
  if (!mayRepeat(call)) return null;

  const mayHaveSlept = isRead ? isTimeout || isNotConnected(failure) : tool.begunAnewByCaller && looksAlive;
  const wakeRecovery = (mayHaveSlept && connection.recoverAfterWake?.(looksAlive)) || null;
  const mayReconnect =
    isLostRecordConnection(tool, connection, isLost, failure) || (isRead && isTimeout && isLost);
  const recovery = wakeRecovery ?? ((mayReconnect && connection.reconnect?.()) || null);
  if (recovery === null) return null;

  const next = await untilAborted(recovery, options.signal).catch(() => null);
  if (wakeRecovery !== null && looksAlive) reportHandledError(failure, await wakeTimeoutContext(call, next));
  return !tool.begunAnewByCaller && next && mayRepeat(call) ? next.connection : null;
}

// Failing

function refusalError(call: Call, result: ToolResult): Error {
  const refusal = runtimeErrorFromResult(result);
  const { message } = refusal ?? RUNTIME_UNEXPECTED_RESULT;
  // Without data it does not count as the Runtime's own refusal of a message.
  const data = refusal ?? (isKeyedMessage(call) ? undefined : RUNTIME_UNEXPECTED_RESULT);
  return protocolError(message, data);
}

function unreadableReply(call: Call, failure: z.ZodError, schema: z.ZodType): RuntimeCallFailure {
  const error = RUNTIME_UNEXPECTED_RESULT;
  call.note(error.code);
  const paths = schemaPaths(failure, schema);
  const diagnostic = `${call.tool.name}: ${error.code}${paths ? `; schema paths: ${paths.join(", ")}` : ""}`;
  const context = { ...callContext(call), failure: schemaFailure(call, schema) };
  return reported(call, { ok: false, error, diagnostic }, failure, context);
}

/** Reports the failure, or leaves that to whoever called. */
function reported(
  { options }: Call,
  result: RuntimeCallFailure,
  failure: unknown,
  context: HandledContext,
): RuntimeCallFailure {
  const report = (recordConflict?: RecordConflict) =>
    reportHandledError(failure, { ...context, ...(recordConflict && { recordConflict }) });
  const { deferRefusalReport: isDeferred } = options;
  if (typeof isDeferred === "function" ? isDeferred(result.error) : isDeferred)
    return { ...result, cause: failure, report };
  report();
  return result;
}

async function failedCall(
  call: Call,
  failure: unknown,
  retryAfterMs: number | undefined,
): Promise<RuntimeCallFailure> {
  const { tool, connection, sent, options } = call;
  const isConnectionGone =
    (pagePowerEpoch() !== call.powerEpoch && isTransportFailure(failure)) ||
    call.loss.timedOutAfterLoss(failure) ||
    isLostRecordConnection(tool, connection, call.loss.lost(), failure);
  const error = callError(call, failure, isConnectionGone);

  const field =
    error.code === "invalid_params" || error.code === "forbidden" ? refusedFieldPath(error, sent) : undefined;
  const isEndedPoll = sent.wait_s === 0 && isAbortError(failure) && abortedByCaller(options.signal);
  if (!isEndedPoll) call.note(error.code, field);

  const refusal = refusalOf(failure);
  const isDefinitive = isKeyedMessage(call) && refusal !== undefined && !isRelayRetryCode(refusal.code);
  const result: RuntimeCallFailure = {
    ok: false,
    error,
    diagnostic: `${tool.name}: ${error.code}`,
    ...(error.code === "relay_rate_limited" && retryAfterMs !== undefined && { retryAfterMs }),
    ...(isDefinitive && { definitiveRefusal: true }),
  };
  if (isAnswer(call, error, field ?? null)) return { ...result, cause: failure };
  return reported(call, result, failure, await callFailureContext(call, failure, error, isConnectionGone));
}

function callError(call: Call, failure: unknown, isConnectionGone: boolean): RuntimeErrorData {
  if (isKeyedMessage(call) && isTimeoutError(failure) && !abortedByCaller(call.options.signal))
    return DELIVERY_UNCONFIRMED;
  return isConnectionGone ? NO_ANSWER : toRuntimeError(failure);
}

/** Whether the tool's entry says that such a refusal is no fault. */
function isAnswer(
  { tool: { refusalsThatAnswer: answers }, sent, options: { harnessAdapter } }: Call,
  error: RuntimeErrorData,
  field: string | null,
): boolean {
  if (typeof answers !== "function") return answers?.includes(error.code) === true;
  return answers(error, { args: sent, field, harnessAdapter });
}
