import { RequestError } from "@agentclientprotocol/sdk";
import { ENGINE_AUTH_FAILURE_TEXT } from "@mivo/shared/engines/contract";
import { z } from "zod";
import type { AgentFailure } from "./agent";

const AUTH_REQUIRED = -32_000;
const USAGE_LIMIT_TEXT = /\b(?:usage|rate|session|weekly) limit\b|\bquota\b|\btoo many requests\b|\b429\b/i;

/** What AI apps add to an error; all of it optional. */
const ErrorDataSchema = z.object({
  reason: z.string().optional().catch(undefined),
  resets_at: z.number().int().min(0).nullish().catch(undefined),
  /** The protocol's own errors carry what went wrong inside here. */
  details: z.string().optional().catch(undefined),
  message: z.string().optional().catch(undefined),
});

/** Tells a missing sign-in and a used-up limit from every other error of an AI app. */
export function readFailure(error: unknown): AgentFailure {
  const data = error instanceof RequestError ? (ErrorDataSchema.safeParse(error.data).data ?? {}) : {};
  const own = error instanceof Error ? error.message : String(error);
  // What the protocol puts before an app's own words tells a person nothing.
  const message = (data.details ?? data.message ?? own).replace(/^Internal error: /, "");
  const code = error instanceof RequestError ? error.code : null;
  if (code === AUTH_REQUIRED || ENGINE_AUTH_FAILURE_TEXT.test(message))
    return { type: "login_required", message };
  if (data.reason === "usage_limit" || USAGE_LIMIT_TEXT.test(message)) {
    return { type: "rate_limited", message, resets_at: data.resets_at ?? resetTime(message) };
  }
  return { type: "failed", message, code: code === null ? null : String(code) };
}

/** Some AI apps end the message with the time, in seconds since the epoch. */
function resetTime(message: string): number | null {
  const seconds = /\|(\d{10})\b/.exec(message)?.[1];
  return seconds === undefined ? null : Number(seconds) * 1000;
}
