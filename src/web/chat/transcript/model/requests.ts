import type { FolderConfirmation } from "@mivo/shared/runtime/protocol/enums";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { QuestionPayload } from "@mivo/shared/runtime/protocol/questions";
import { getCoworkers } from "../../../stores/records";
import { deliveryDetail, type InsteadText, type PermissionDecision } from "../../../stores/send-queue";
import type { MivoStop, PermissionRecord } from "./model";

// What is known of a turn's tool calls and of the requests for permission while the turn is read.

export interface ToolCall {
  /** The event that tells of it. */
  readonly source: SessionEvent;
  readonly callId: string;
  readonly seq: number;
  readonly tool: string;
  readonly input: string;
  readonly at: number;
  /** The helper, by its call, that made this call. */
  readonly helper: string | null;
  /** The AI app has told that; else it is worked out. */
  tellsHelper?: true;
  output: string | null;
  failed: boolean;
  /** The request for permission that was about it, and how that stands. */
  requestId: string | null;
  permission: PermissionRecord | null;
  /** One of the chat's limits refused it. */
  refused: boolean;
  /** The coworker's work ended before the call did. */
  endedAs?: "stopped" | "failed";
  stoppedByMivo?: MivoStop;
  stoppedByApp?: true;
  safetyCheck?: true;
  safetyUndecided?: true;
}

export interface PermissionAsk {
  readonly source: SessionEvent;
  readonly requestId: string;
  readonly seq: number;
  readonly tool: string;
  readonly input: string;
  readonly actionKind: string | null;
  readonly description: string | null;
  readonly at: number;
  /** Asked while a helper was at work. */
  readonly forHelper: boolean;
  readonly helper: string | null;
  readonly folderConfirmation: FolderConfirmation | undefined;
  readonly limitId: string | undefined;
  call: ToolCall | null;
}

/** The call that a request is about, among those that run and were not asked about. Either may lack tool or input. */
export function matchRequestToCall(
  free: readonly ToolCall[],
  tool: string,
  input: string,
  { anyCall, skip }: { readonly anyCall: boolean; readonly skip: (call: ToolCall) => boolean },
): ToolCall | null {
  const sameTool = free.filter((call) => tool === "" || call.tool === tool);
  return (
    sameTool.find((call) => input === "" || call.input === input) ??
    sameTool[0] ??
    (anyCall ? free.find((call) => !skip(call)) : undefined) ??
    null
  );
}

/** Requests that came before their call, by what they ask about. */
export type EarlyRequests = Map<string, PermissionAsk[]>;

const askedAbout = (tool: string, input: string) => `${tool}\n${input}`;

export function addEarlyRequest(early: EarlyRequests, request: PermissionAsk): void {
  const key = askedAbout(request.tool, request.input);
  const others = early.get(key);
  if (others) others.push(request);
  else early.set(key, [request]);
}

/** Links a call to the first request that came before it and fits, and gives that request. */
export function attachRequestToCall(early: EarlyRequests, call: ToolCall): PermissionAsk | null {
  const [first, second] = ["", call.input].map((input) => early.get(askedAbout(call.tool, input)) ?? []);
  const isSecond = (second?.[0]?.seq ?? Infinity) < (first?.[0]?.seq ?? Infinity);
  const request = (isSecond ? second : first)?.shift();
  if (!request) return null;
  request.call = call;
  call.requestId = request.requestId;
  return request;
}

const DENIED_OUTPUTS = ["The Runtime caller denied this action.", "denied"];

/** The answer to a request as this page or the call's result tells it; null: none yet. */
export function recordedDecision(
  requestId: string,
  call: Pick<ToolCall, "output" | "failed"> | null,
  decisions: ReadonlyMap<string, PermissionDecision> | undefined,
): PermissionDecision | null {
  const decision = decisions?.get(requestId);
  if (decision) return decision;
  if (!call || call.output === null) return null;
  if (!call.failed) return "allow";
  return DENIED_OUTPUTS.includes(call.output) ? "deny" : null;
}

/** What the person asked for when saying no in this page. */
export function insteadText(
  sessionId: string | undefined,
  requestId: string,
  decision: PermissionDecision | null,
): InsteadText | null {
  return sessionId !== undefined && decision === "deny" ? deliveryDetail(sessionId, requestId) : null;
}

/** Mivo has answered the request by itself, because the coworker's work was over. */
export const isSettledRequest = (requestId: string): boolean =>
  getCoworkers().some(({ value }) => value.settled_requests?.includes(requestId));

const QUESTION_LIFETIME = 300_000;

/** The event of a question that the session's status tells of before its log does. */
export function pendingQuestionEvent(question: QuestionPayload, lastSeq: number): SessionEvent {
  const at = Math.max(question.expires_at - QUESTION_LIFETIME, 0);
  return { type: "question", seq: lastSeq + 1, at, payload: question };
}
