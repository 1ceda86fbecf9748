import { SIGN_IN_CLASH_TEXT } from "@mivo/shared/engines/contract";
import type { EventOf, SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { EventLog } from "../../stores/event-log";
import {
  type ErrorEvent,
  lastEndedTurn,
  lastTurnError,
  messageEchoMatcher,
} from "../transcript/model/turn-errors";

type EngineErrorKind =
  | "policyBlocked"
  | "claudeAccountMismatch"
  | "featureUnavailable"
  | "startFailed"
  | "modelRefused"
  /** The app had no room or no steps left for the rest of its answer. */
  | "cutOff"
  /** A second Claude Code renews the same sign-in. */
  | "signInClash"
  | "unknown";

/** Why the AI app's last turn failed. */
export interface EngineErrorClass {
  readonly kind: EngineErrorKind;
  /** An organisation's policy is in the way. */
  readonly managedMcpRefusal?: {
    readonly code: "harness_error";
    readonly details: NonNullable<ErrorEvent["payload"]["details"]>;
  };
  readonly code: string | null;
  readonly startReason: ErrorEvent["payload"]["start_reason"];
  /** The AI app's own words. */
  readonly raw: string;
  readonly seq: number;
  readonly at: number;
  /** The person's message may have arrived all the same. */
  readonly uncertain: boolean;
}

/** Null when the last turn ended well, or has not ended. */
export function classifyEngineError(events: EventLog): EngineErrorClass | null {
  const turn = lastEndedTurn(events);
  const error = turn && lastTurnError(turn);
  if (!turn || !error) return null;
  const { code, details, message } = error.payload;
  return {
    kind: errorKind(error),
    ...(code === "harness_error" && details && { managedMcpRefusal: { code, details } }),
    code,
    startReason: error.payload.start_reason,
    raw: message,
    seq: error.seq,
    at: error.at,
    uncertain: code === "delivery_uncertain" && turn.some(isSentMessage),
  };
}

function errorKind({ payload }: ErrorEvent): EngineErrorKind {
  if (payload.code === "copilot_mcp_policy_blocked") return "policyBlocked";
  if (payload.start_reason === "claude_account_mismatch") return "claudeAccountMismatch";
  if (payload.code === "harness_feature_unavailable") return "featureUnavailable";
  if (payload.code === "unknown_model") return "modelRefused";
  if (payload.code === "max_tokens" || payload.code === "max_turn_requests") return "cutOff";
  if (payload.phase === "start") return "startFailed";
  return SIGN_IN_CLASH_TEXT.test(payload.message) ? "signInClash" : "unknown";
}

function isSentMessage(event: SessionEvent): boolean {
  return event.type === "user_message" && event.payload.source === "send" && event.payload.key !== undefined;
}

type RateLimitedEvent = EventOf<"rate_limited">;

/** The usage limit that ended the last turn; null when the AI app went on and finished after it. */
export function findRateLimitNotice(events: EventLog): RateLimitedEvent | null {
  const turn = lastEndedTurn(events) ?? [];
  const limit = turn.findLast((event) => event.type === "rate_limited");
  if (limit === undefined) return null;
  const summary = turn
    .slice(turn.indexOf(limit))
    .flatMap((event) => (event.type === "done" && event.payload.summary ? [event.payload.summary] : []))
    .at(-1);
  return summary === undefined || messageEchoMatcher(limit.payload.message)(summary) ? limit : null;
}
