import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import {
  ContinuationRequestIdSchema,
  type ContinuationStart,
} from "@mivo/shared/runtime/protocol/continuation-start";
import type { ContinuationStatus } from "@mivo/shared/runtime/protocol/continuation-status";
import type { RuntimeErrorCode } from "@mivo/shared/runtime/protocol/error-codes";
import type { RuntimeErrorData } from "@mivo/shared/runtime/protocol/errors";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { continuationTools } from "@mivo/shared/runtime/protocol/tools/continuation";
import { z } from "zod";
import { refreshChatBinding } from "../../../stores/record-tables";
import { findChat } from "../../../stores/records";
import { type ContinuationKey, isSameMove, refusedIntent } from "./rules";
import { type ContinuationOperation, releaseSettledIntent, states, update } from "./store";

const { continue_session: tools } = continuationTools;

/** Refusals of a start that another try would meet too. */
const CONTINUE_START_REFUSALS: ReadonlySet<RuntimeErrorCode> = new Set<RuntimeErrorCode>([
  "depth_exceeded",
  "forbidden",
  "invalid_params",
  "invalid_state",
  "login_required",
  "runner_unsupported",
]);

type Request =
  | ContinuationStart
  | (ContinuationKey & { readonly action: "read" })
  | (ContinuationKey & { readonly action: "cancel"; readonly if_version: number })
  | (ContinuationKey & {
      readonly action: "retry";
      readonly if_version: number;
      readonly replacement?: ContinuationStart;
      readonly client_view?: ContinuationStart["client_view"];
    });

export type ContinuationResult = RuntimeCallResult<ContinuationStatus> & {
  /** The Runtime will not begin this start. */
  readonly startRefused?: true;
};

/** A refusal names the move that is really under way. */
const RefusalDetailsSchema = z.object({
  session_id: SessionIdSchema.optional(),
  request_id: ContinuationRequestIdSchema,
});

const keyOf = ({ session_id, request_id }: ContinuationKey) =>
  ({ contract_version: 1, session_id, request_id }) as const;

export const readContinuation = (
  client: RuntimeCaller,
  key: ContinuationKey,
): Promise<RuntimeCallResult<ContinuationStatus>> => client.call(tools.read, keyOf(key));

function dispatch(client: RuntimeCaller, request: Request): Promise<RuntimeCallResult<ContinuationStatus>> {
  switch (request.action) {
    case "read":
      return readContinuation(client, request);
    case "start":
      return client.call(tools.start, request);
    case "cancel":
      return client.call(tools.cancel, { ...keyOf(request), if_version: request.if_version });
    case "retry": {
      const { action: _, session_id, request_id, ...rest } = request;
      return client.call(tools.retry, { ...keyOf({ session_id, request_id }), ...rest });
    }
  }
}

/** Asks the Runtime. Where it refuses because of what it is at already, that is the answer. */
export async function call(client: RuntimeCaller, request: Request): Promise<ContinuationResult> {
  const isStart = request.action === "start";
  const result = await dispatch(client, request);
  if (result.ok) return result;
  const { code, details } = result.error;
  const refusal =
    isStart && CONTINUE_START_REFUSALS.has(code) ? { ...result, startRefused: true as const } : result;
  if (code !== "invalid_state" && code !== "state_version_conflict") return refusal;

  const named = RefusalDetailsSchema.safeParse(details).data;
  if (named?.session_id !== undefined && named.session_id !== request.session_id) return refusal;
  if (code === "invalid_state" && !named) return refusal;
  const key = { session_id: request.session_id, request_id: named?.request_id ?? request.request_id };
  const known = await readContinuation(client, key);
  if (known.ok) return isSameMove(known.data, key) ? known : refusal;
  return isStart && code === "invalid_state" && known.error.code === "invalid_params" ? refusal : known;
}

/** Takes over what the Runtime told, unless that is about something else by now or older than what is known. */
export async function accept(chatId: string, operation: ContinuationOperation): Promise<void> {
  const chat = findChat(chatId)?.value;
  if (!chat) return;
  const { active_session_id: active, pending_continuation: pending } = chat;
  const { session_id, target_session_id, request_id, version, phase, cancel_requested } = operation;
  if (pending && session_id !== active) return;
  if (active !== session_id && active !== target_session_id) return;
  const state = states.get(chatId);
  const known = state?.operation;
  const isSameRequest = known?.request_id === request_id;
  if (isSameRequest && known.version > version) return;
  if (phase === "complete" && target_session_id === null)
    throw new Error("A completed continuation has no target session");

  const isCancelled =
    phase === "cancelled" || (phase === "abandoned" && cancel_requested && state?.cancelling === true);
  const isComplete = phase === "complete";
  update(chatId, {
    operation,
    ...(!isSameRequest && { retrying: false }),
    ...(refusedIntent(state, operation) && { startRefused: false }),
    ...(!(isSameRequest && known.version === version) && { error: null }),
    starting: false,
    ...((isCancelled || isComplete) && { cancelling: false }),
    ...(isComplete && { refusal: null }),
  });
  if (isComplete && active === session_id) await refreshChatBinding(chatId);
  if (!isCancelled || states.get(chatId)?.retrying || pending?.request_id !== request_id) return;
  await refreshChatBinding(chatId);
  releaseSettledIntent(chatId);
}

/** Shows the refusal, unless it leads to a move that is under way. */
export async function refused(chatId: string, client: RuntimeCaller, error: RuntimeErrorData): Promise<void> {
  const active = findChat(chatId)?.value.active_session_id;
  const named =
    error.code === "invalid_state" ? RefusalDetailsSchema.safeParse(error.details).data : undefined;
  if (active !== undefined && named && (named.session_id ?? active) === active) {
    const known = await readContinuation(client, { session_id: active, request_id: named.request_id });
    if (known.ok && known.data.session_id === active) return accept(chatId, known.data);
  }
  update(chatId, { error, starting: false });
}
