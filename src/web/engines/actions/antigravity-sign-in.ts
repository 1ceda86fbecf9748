import type { EngineResult } from "@mivo/shared/engines/contract";

/** How long the person may take in the browser for a sign-in to Antigravity. */
export const ANTIGRAVITY_BROWSER_LIMIT_MS = 300_000;

/** The line with which an AI app ends a sign-in that took too long. */
export const SIGN_IN_TIMEOUT_PATTERN =
  /(?:sign-in|login) (?:did not answer|was not accepted) within \d+(?:\.\d+)? s/;

type RefusedEngineRequest = Extract<EngineResult, { readonly ok: false }>;

/** Whether Antigravity refused the pasted code itself, so that another code may do. */
export const isAntigravityRefusal = (
  code: RefusedEngineRequest["error"],
): code is "invalid_grant" | "malformed_auth_code" =>
  code === "invalid_grant" || code === "malformed_auth_code";
