import type { Client } from "@modelcontextprotocol/client";
import type { z } from "zod";
import { runtimeCallBreadcrumb } from "../../report/activity";
import { correlationIdOf, type TracedCaller } from "../../report/call-diagnostics";
import type { RecordConflict } from "../../report/contract";
import { type HandledContext, reportHandledError } from "../../report/handled";
import { refusedFieldPath } from "../../report/refusals";
import { schemaPaths } from "../../report/schema-paths";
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
import { sentCallOf, trackToolCallIds } from "./call-ids";
import { callContext, callFailureContext, schemaFailure, wakeTimeoutContext } from "./call-report";
import {
  abortedByCaller,
  type ConnectionLossTracker,
  type ConnectionWatch,
  connectionLossTracker,
  hasClientCode,
  isLostRecordConnection,
  isNotConnected,
  isTimeoutError,
  protocolError,
} from "./connection-errors";
import {
  type ClientSide,
  type ToolArguments,
  type ToolLister,
  toolArgumentsFor,
  toolArgumentsNow,
} from "./history-provenance";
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

/** The object behind one connection to the Runtime. The main process's own offers only part of it. */
export interface RuntimeCaller extends ConnectionWatch, TracedCaller, ToolLister {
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

export interface RuntimeCallOptions extends ToolRequestOptions {
  readonly onFailure?: (code: RuntimeErrorData["code"], error: unknown, connectionLost: boolean) => void;
  /** Sends a `records_get` that found no connection a second time at once. */
  readonly retryLocalRecordFetch?: boolean;
}

/** How one call differs from others in what may be sent, and in which refusals are no fault. */
export interface RuntimeCallPolicy {
  /** Asked before everything that is sent. */
  readonly canDispatch?: () => boolean;
  /** The call delivers a message under an idempotency key. */
  readonly keyedMessage?: boolean;
  /** Leaves the report of this failure to whoever called, who finds it in the result. */
  readonly deferRefusalReport?: (error: RuntimeErrorData) => boolean;
  /** Leaves waiting for the relay to whoever called. */
  readonly refreshBeforeRelayRetry?: boolean;
  // Refusals that whoever called deals with.
  readonly recordConflict?: boolean;
  readonly stateVersionConflict?: boolean;
  readonly continuationHistoryRestart?: boolean;
  readonly skillDirs?: boolean;
  // Refusals that are expected, and so not reported.
  readonly projectFolderRefusal?: boolean;
  readonly absentIsAnswer?: boolean;
}

export interface RuntimeCallFailure {
  readonly ok: false;
  readonly error: RuntimeErrorData;
  /** The tool and the code, and the fields of a reply that did not fit its schema. */
  readonly diagnostic?: string;
  readonly retryAfterMs?: number;
  /** The Runtime has certainly not accepted the message. */
  readonly definitiveRefusal?: boolean;
  /** Nothing was sent, because the policy said so. */
  readonly dispatchSkipped?: true;
  readonly cause?: unknown;
  /** Reports the failure, which has not been reported yet. */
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

/** Stands for a dispatch that the policy did not allow; it never leaves this file. */
const DISPATCH_SKIPPED = new Error("Runtime dispatch skipped");

/** The operation's result, or null as soon as the signal aborts. */
export function untilAborted<T>(operation: Promise<T>, signal?: AbortSignal): Promise<T | null> {
  if (signal === undefined) return operation;
  return new Promise((resolve, reject) => {
    const stop = () => resolve(null);
    signal.addEventListener("abort", stop, { once: true });
    if (signal.aborted) stop();
    operation
      .then(resolve, (failure) => reject(failure instanceof Error ? failure : new Error(String(failure))))
      .finally(() => signal.removeEventListener("abort", stop));
  });
}

/** The caller of a connected client. */
export function createRuntimeCaller(client: Client): RuntimeCaller {
  trackToolCallIds(client);
  const runtimeVersion = client.getServerVersion()?.version;
  return {
    ...(runtimeVersion !== undefined && { runtimeVersion }),
    requestId: (args) => sentCallOf(args)?.id,
    async correlationId(args) {
      const call = sentCallOf(args);
      return call && correlationIdOf(call.sessionId, call.id);
    },
    listTools: () => client.listTools(),
    async callTool(request, options) {
      // Not the client's own `callTool`: that checks replies against the Runtime's schemas, and they are checked here.
      const params = { name: request.name, arguments: request.arguments };
      try {
        const result = await client.request({ method: "tools/call", params }, options);
        if (result.isError) return result;
        return result.structuredContent === undefined ? {} : { structuredContent: result.structuredContent };
      } catch (error) {
        // The client calls every end of the signal a time-out; the signal itself knows better.
        const reason = options?.signal?.aborted ? options.signal.reason : undefined;
        throw hasClientCode(error, "REQUEST_TIMEOUT") && reason instanceof Error ? reason : error;
      }
    },
  };
}

/** One call on its way. */
export interface Call {
  readonly tool: RuntimeTool;
  readonly options: RuntimeCallOptions;
  readonly policy: RuntimeCallPolicy;
  readonly harnessAdapter: string | undefined;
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
  caller: RuntimeCaller;
  connection: ConnectionLossTracker;
  /** Whether the one further dispatch that a failed call may have was used. */
  isRepeated: boolean;
  /** Whether that went out over another connection. */
  isRedirected: boolean;
  failedAt: number;
  failedAtWallClock: number;
}

/**
 * The one way in which Mivo calls a tool of the Runtime. Whatever goes wrong comes back as a value, reported where it
 * is a fault.
 */
export async function callRuntimeTool<Tool extends RuntimeTool, Given extends ToolArgumentsOf<Tool>>(
  caller: RuntimeCaller,
  tool: Tool,
  given: Given & NoOtherArguments<Given, Tool>,
  options: RuntimeCallOptions = {},
  policy: RuntimeCallPolicy = {},
  harnessAdapter?: string,
): Promise<RuntimeCallResult<ToolOutput<Tool>>> {
  const refusal = readOnlyRefusal(runtimePort().isReadOnly());
  if (refusal !== null) return refusal;
  const { arguments: args } = toolRequest(tool, given);
  const isIdleResume = args.warm === true;
  const now = Date.now();
  const call: Call = {
    tool,
    options,
    policy,
    harnessAdapter,
    site: `runtime.${tool.name}${isIdleResume ? "-idle" : ""}`,
    isIdleResume,
    startedAt: performance.now(),
    startedAtWallClock: now,
    powerEpoch: pagePowerEpoch(),
    note: runtimeCallBreadcrumb(tool.name, args, now),
    sent: args,
    caller,
    connection: connectionLossTracker(caller),
    isRepeated: false,
    isRedirected: false,
    failedAt: 0,
    failedAtWallClock: 0,
  };
  let retryAfterMs: number | undefined;
  try {
    const client = clientSide();
    call.sent =
      toolArgumentsNow(caller, tool, args, client) ?? (await toolArgumentsFor(caller, tool, args, client));
    call.connection = connectionLossTracker(caller);
    const result = await retryRelayRateLimit(
      await dispatchOrRecover(call),
      () => dispatch(call),
      options.signal,
      policy.refreshBeforeRelayRetry,
    );
    if (result.isError) {
      retryAfterMs = retryAfterOf(result);
      throw refusalError(result, policy);
    }
    const schema = tool.output();
    const reply = schema.safeParse(result.structuredContent);
    if (!reply.success) return unreadableReply(call, reply.error, schema);
    call.note("ok");
    return { ok: true, data: reply.data as ToolOutput<Tool> };
  } catch (failure) {
    return failure === DISPATCH_SKIPPED ? skippedCall(call) : failedCall(call, failure, retryAfterMs);
  }
}

const clientSide = (): ClientSide => ({
  ...runtimePort(),
  appScope: appScopeArgument,
  reportToolListFailure: (error) => reportHandledError(error, { site: "runtime.history-provenance" }),
});

// Sending

async function sendOnce(call: Call): Promise<ToolResult> {
  const { tool, policy, caller, sent } = call;
  if (policy.canDispatch?.() === false) throw DISPATCH_SKIPPED;
  if (tool.message === "further" && runtimePort().isLocalHost() === false) call.note("pending");
  const { onFailure: _, retryLocalRecordFetch: __, ...request } = call.options;
  try {
    return await caller.callTool({ name: tool.name, arguments: sent }, request);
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
    if (!foundNobody || !isMeant || !mayRepeat(call) || call.connection.lost()) throw failure;
    call.isRepeated = true;
    return sendOnce(call);
  }
}

async function dispatchOrRecover(call: Call): Promise<ToolResult> {
  try {
    return await dispatch(call);
  } catch (failure) {
    const replacement = failure === DISPATCH_SKIPPED ? null : await recoveredCaller(call, failure);
    if (replacement === null) throw failure;
    call.caller = replacement;
    call.connection = connectionLossTracker(replacement);
    call.isRepeated = true;
    call.isRedirected = true;
    // Only reads come here, and their arguments are the same for every connection.
    return sendOnce(call);
  }
}

/** The caller over which the failed call may be sent again, or null. */
async function recoveredCaller(call: Call, failure: unknown): Promise<RuntimeCaller | null> {
  const { tool, caller, options } = call;
  const isRead = tool.retryableRead === true;
  const isTimeout = isTimeoutError(failure);
  const isLost = call.connection.lost();
  const looksAlive = isTimeout && !isLost && caller.connectionState?.() === "connected";

  if (looksAlive && !isRead && !tool.begunAnewByCaller)
    await confirmWakeFromStamps(call.startedAt, call.startedAtWallClock);
  if (!mayRepeat(call)) return null;

  const mayHaveSlept = isRead ? isTimeout || isNotConnected(failure) : tool.begunAnewByCaller && looksAlive;
  const wakeRecovery = (mayHaveSlept && caller.recoverAfterWake?.(looksAlive)) || null;
  const mayReconnect =
    isLostRecordConnection(tool, caller, isLost, failure) || (isRead && isTimeout && isLost);
  const recovery = wakeRecovery ?? ((mayReconnect && caller.reconnect?.()) || null);
  if (recovery === null) return null;

  const replacement = await untilAborted(recovery, options.signal).catch(() => null);
  if (wakeRecovery !== null && looksAlive)
    reportHandledError(failure, await wakeTimeoutContext(call, replacement));
  return !tool.begunAnewByCaller && mayRepeat(call) ? replacement : null;
}

// Failing

function refusalError(result: ToolResult, { keyedMessage }: RuntimeCallPolicy): Error {
  const refusal = runtimeErrorFromResult(result);
  const { message } = refusal ?? RUNTIME_UNEXPECTED_RESULT;
  // Without data it does not count as the Runtime's own refusal of a message.
  const data = refusal ?? (keyedMessage ? undefined : RUNTIME_UNEXPECTED_RESULT);
  return protocolError(message, data);
}

function skippedCall({ policy, isRedirected }: Call): RuntimeCallFailure {
  // What went out before may have arrived.
  if (policy.keyedMessage && isRedirected) return { ok: false, error: DELIVERY_UNCONFIRMED };
  return { ok: false, error: RUNTIME_UNEXPECTED_RESULT, dispatchSkipped: true };
}

function unreadableReply(call: Call, failure: z.ZodError, schema: z.ZodType): RuntimeCallFailure {
  const error = RUNTIME_UNEXPECTED_RESULT;
  call.options.onFailure?.(error.code, failure, false);
  call.note(error.code);
  const paths = schemaPaths(failure, schema);
  const diagnostic = `${call.tool.name}: ${error.code}${paths ? `; schema paths: ${paths.join(", ")}` : ""}`;
  const context = { ...callContext(call), failure: schemaFailure(call, schema) };
  return reported(call, { ok: false, error, diagnostic }, failure, context);
}

/** Reports the failure, or leaves that to whoever called. */
function reported(
  { policy }: Call,
  result: RuntimeCallFailure,
  failure: unknown,
  context: HandledContext,
): RuntimeCallFailure {
  const report = (recordConflict?: RecordConflict) =>
    reportHandledError(failure, { ...context, ...(recordConflict && { recordConflict }) });
  if (policy.deferRefusalReport?.(result.error)) return { ...result, report };
  report();
  return result;
}

async function failedCall(
  call: Call,
  failure: unknown,
  retryAfterMs: number | undefined,
): Promise<RuntimeCallFailure> {
  const { tool, caller, sent, options, policy } = call;
  const isLost = call.connection.lost();
  const isConnectionGone =
    (pagePowerEpoch() !== call.powerEpoch && isTransportFailure(failure)) ||
    call.connection.timedOutAfterLoss(failure) ||
    isLostRecordConnection(tool, caller, isLost, failure);
  const error = callError(call, failure, isConnectionGone);
  options.onFailure?.(error.code, failure, isLost);

  const field =
    error.code === "invalid_params" || error.code === "forbidden" ? refusedFieldPath(error, sent) : undefined;
  const isEndedPoll = sent.wait_s === 0 && isAbortError(failure) && abortedByCaller(options.signal);
  if (!isEndedPoll) call.note(error.code, field);

  const result: RuntimeCallFailure = {
    ok: false,
    error,
    diagnostic: `${tool.name}: ${error.code}`,
    ...(error.code === "relay_rate_limited" && retryAfterMs !== undefined && { retryAfterMs }),
  };
  if (isConflict(call, error)) return { ...result, cause: failure };
  const refusal = refusalOf(failure);
  const isDefinitive = policy.keyedMessage && refusal !== undefined && !isRelayRetryCode(refusal.code);
  const settled = isDefinitive ? { ...result, definitiveRefusal: true } : result;
  if (isLeftToCaller(call, error, field)) return settled;
  return reported(call, settled, failure, await callFailureContext(call, failure, error, isConnectionGone));
}

function callError({ policy, options }: Call, failure: unknown, isConnectionGone: boolean): RuntimeErrorData {
  if (policy.keyedMessage && isTimeoutError(failure) && !abortedByCaller(options.signal))
    return DELIVERY_UNCONFIRMED;
  return isConnectionGone ? NO_ANSWER : toRuntimeError(failure);
}

const isConflict = ({ policy }: Call, { code }: RuntimeErrorData): boolean =>
  (code === "record_version_conflict" && policy.recordConflict === true) ||
  (code === "state_version_conflict" && policy.stateVersionConflict === true);

/** Refusals that are part of the work of whoever called. */
function isLeftToCaller(
  { tool, isIdleResume, sent, policy, harnessAdapter }: Call,
  error: RuntimeErrorData,
  field: string | null | undefined,
): boolean {
  if (error.code === "invalid_state" && (isIdleResume || policy.continuationHistoryRestart)) return true;
  if (policy.skillDirs && sent.skill_dirs !== undefined && field?.split(".")[0] === "skill_dirs") return true;
  return tool.isExpectedRefusal?.(error, harnessAdapter, sent) === true;
}
