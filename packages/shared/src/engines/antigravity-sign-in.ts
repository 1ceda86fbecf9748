import { z } from "zod";
import { ENDPOINTS } from "../bridge/endpoints";
import { utf8Length } from "../values/utf8";

// The Antigravity sign-in ends with a reply that the person copies from the browser: a bare code, or the
// address of the page that shows it. The sign-in process tells how it ended in a JSON line.

export const AntigravitySignInExpirySchema = z.strictObject({
  code: z.literal("antigravity_sign_in_expired"),
});
export const ANTIGRAVITY_SIGN_IN_EXPIRY = { code: "antigravity_sign_in_expired" } as const;

export const AntigravitySignInRefusalSchema = z.strictObject({
  code: z.enum(["invalid_grant", "malformed_auth_code"]),
});
export const ANTIGRAVITY_SIGN_IN_REFUSAL = { code: "invalid_grant" } as const;
export const ANTIGRAVITY_SIGN_IN_MALFORMED = { code: "malformed_auth_code" } as const;

/** The page to which the browser returns. */
export const ANTIGRAVITY_SIGN_IN_CALLBACK = `https://${ENDPOINTS.antigravitySignInHost}/oauth-callback`;

/** The longest reply, in bytes. */
export const ANTIGRAVITY_SIGN_IN_REPLY_MAX = 4096;

const BLANK_OR_CONTROL = /[\s\u0000-\u001f\u007f]/;

/** The reply as the sign-in takes it, or null when the pasted text is none, or answers another sign-in. */
export function antigravitySignInReply(value: string, expectedState?: string): string | null {
  const reply = value.trim();
  if (reply === "" || BLANK_OR_CONTROL.test(reply)) return null;
  if (utf8Length(reply) > ANTIGRAVITY_SIGN_IN_REPLY_MAX) return null;
  if (!URL.canParse(reply) && !reply.startsWith("//")) return reply;
  return isReturnAddress(reply, expectedState) ? reply : null;
}

function isReturnAddress(reply: string, expectedState: string | undefined): boolean {
  if (!reply.startsWith(`${ANTIGRAVITY_SIGN_IN_CALLBACK}?`) || reply.includes("#")) return false;
  const query = new URL(reply).searchParams;
  const [state, ...moreStates] = query.getAll("state");
  const [code, ...moreCodes] = query.getAll("code");
  if (!state || !code || moreStates.length > 0 || moreCodes.length > 0) return false;
  return expectedState === undefined || state === expectedState;
}
