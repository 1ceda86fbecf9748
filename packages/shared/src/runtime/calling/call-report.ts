import { EngineIdSchema } from "../../records/product-fields";
import { callTimingOf, wakeRecordReadOf } from "../../report/call-diagnostics";
import { SPAWN_ROUTING_LIMIT, type SpawnRoutingReport } from "../../report/contract";
import type { HandledContext, HandledFailure } from "../../report/handled";
import type { SessionState } from "../protocol/enums";
import { type RuntimeErrorData, resumeRefusalReason } from "../protocol/errors";
import { RoutingCandidatesSchema } from "../protocol/harness";
import type { ToolTraits } from "../protocol/tools/define";
import type { Call } from "./call";
import { attachmentFailureOf, classifyCallFailure, isOfflineError, isRequestFault } from "./call-failure";
import {
  abortedByCaller,
  failedHttpAnswer,
  isNotConnected,
  isRuntimeUnavailableHttp,
  isTimeoutError,
} from "./connection-errors";
import type { ToolArguments } from "./history-provenance";
import { runtimePort } from "./port";

// What the report of a failed call tells about it.

export const sessionStateOf = ({ session_id: id }: ToolArguments): SessionState | null =>
  typeof id === "string" ? runtimePort().sessionState(id) : null;

/** What every report of the call says. */
export function callContext({ site, sent, options: { harnessAdapter } }: Call): HandledContext {
  return {
    site,
    state: sessionStateOf(sent),
    ...(typeof sent.session_id === "string" && { sessionId: sent.session_id }),
    ...(harnessAdapter !== undefined && { harnessAdapter }),
  };
}

/** For a reply that does not have the shape it should have. */
export function schemaFailure({ tool, sent }: Call, schema: HandledFailure["schema"]): HandledFailure {
  const sendVariant = tool.variants?.find((variant) => sent[variant] !== undefined);
  return { kind: "schema", ...(schema && { schema }), ...(sendVariant && { sendVariant }) };
}

/** For a call that timed out because its connection had died in a sleep. */
export async function wakeTimeoutContext(call: Call, replacement: object | null): Promise<HandledContext> {
  const { connection, sent, startedAtWallClock, failedAtWallClock } = call;
  return {
    ...callContext(call),
    code: "internal_error",
    failure: { kind: "timeout" },
    connectionState: "connected",
    ...(call.tool.readsRecord && {
      wakeRecordRead: await wakeRecordReadOf(
        connection,
        sent,
        startedAtWallClock,
        failedAtWallClock,
        replacement,
      ),
    }),
  };
}

/** `isConnectionGone` is set where the failure is explained by a sleep or by a connection that was replaced. */
export async function callFailureContext(
  call: Call,
  failure: unknown,
  error: RuntimeErrorData,
  isConnectionGone: boolean,
): Promise<HandledContext> {
  const { tool, isIdleResume, sent, connection } = call;
  const code = reportedCode(tool, failure, error);
  const expected = expectedReason(call, failure, error, isConnectionGone);
  const resumeReason = resumeRefusalReason(error);
  const spawnRouting = tool.message === "first" ? spawnRoutingOf(error) : undefined;
  return {
    ...callContext(call),
    code,
    ...classifyCallFailure(failure, code === "internal_error", sent, !isIdleResume),
    ...attachmentFailureOf(failure),
    ...(resumeReason && { resumeReason }),
    ...(spawnRouting && { spawnRouting }),
    ...(isTimeoutError(failure) && { connectionState: connection.connectionState?.() ?? "unknown" }),
    ...(isWorthTiming(call, failure) && {
      callTiming: await callTimingOf(
        connection,
        sent,
        call.failedAt - call.startedAt,
        call.failedAtWallClock,
      ),
    }),
    ...(expected && { expected }),
  };
}

function reportedCode(tool: ToolTraits, failure: unknown, error: RuntimeErrorData): string {
  if (tool.reportsTimeout && isTimeoutError(failure)) return "timeout";
  const isFault = isRequestFault(failure) || (failedHttpAnswer(failure)?.status ?? 0) >= 500;
  return isFault && !isOfflineError(failure) ? "internal_error" : error.code;
}

const isWorthTiming = ({ tool, connection }: Call, failure: unknown): boolean =>
  isTimeoutError(failure) &&
  connection.connectionState?.() === "connected" &&
  (tool.timed === true || runtimePort().isLocalHost() === true);

function expectedReason(
  { tool, sent, options }: Call,
  failure: unknown,
  { code }: RuntimeErrorData,
  isConnectionGone: boolean,
): HandledContext["expected"] {
  if (
    isConnectionGone ||
    isNotConnected(failure) ||
    isOfflineError(failure) ||
    isRuntimeUnavailableHttp(failure)
  )
    return "offline";
  const isThereAlready =
    tool.leadsTo !== undefined && code === "invalid_state" && sessionStateOf(sent) === tool.leadsTo;
  return abortedByCaller(options.signal) || isThereAlready ? "cancel" : undefined;
}

/** The AI apps that the Runtime had to choose from when it found none. */
function spawnRoutingOf({ code, details }: RuntimeErrorData): SpawnRoutingReport | undefined {
  if (code !== "no_harness_available") return undefined;
  const candidates = RoutingCandidatesSchema.safeParse(details).data?.candidates;
  return (
    candidates && {
      candidates: candidates
        .slice(0, SPAWN_ROUTING_LIMIT)
        .map(({ id, reason }) => ({ id: EngineIdSchema.safeParse(id).data ?? "other", reason })),
    }
  );
}
