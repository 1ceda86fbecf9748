import type { z } from "zod";
import type { TracedCaller } from "../report/call-diagnostics";
import type { RecordConflict } from "../report/contract";
import type { ConnectionWatch, RuntimeErrorData } from "./errors";
import type { ToolArguments, ToolLister } from "./history-provenance";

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
  readonly runtimeVersion?: string;
  /** The Runtime has certainly not accepted the message. */
  readonly definitiveRefusal?: boolean;
  /** Nothing was sent, because the policy said so. */
  readonly dispatchSkipped?: true;
  readonly cause?: unknown;
  /** Reports the failure, which has not been reported yet. */
  readonly report?: (recordConflict?: RecordConflict) => void;
}

export type RuntimeCallResult<T> = { readonly ok: true; readonly data: T } | RuntimeCallFailure;

export type CallRuntimeTool = <S extends z.ZodType>(
  caller: RuntimeCaller,
  tool: string,
  args: ToolArguments,
  schema: S,
  options?: RuntimeCallOptions,
  policy?: RuntimeCallPolicy,
  harnessAdapter?: string,
) => Promise<RuntimeCallResult<z.output<S>>>;
