import {
  AccountJsonError,
  type AccountReply,
  type EmailLink,
  EmailSentSchema,
  EmailVerifiedSchema,
} from "@mivo/shared/account/contract";
import { z } from "zod";
import {
  type AccountFetch,
  type AccountReporter,
  AccountTransportError,
  authorized,
  readJsonBody,
} from "./api";

export interface EmailCodeRequest {
  /** Origin of the account API. */
  readonly base: string;
  readonly fetch: AccountFetch;
  /** The access token of the sign-in that waits for its address to be confirmed. */
  readonly token: string;
  readonly link: EmailLink;
  /** The code that the person typed; without one a new code is sent. */
  readonly code?: string | undefined;
  readonly report: AccountReporter;
}

type Refusal = Extract<AccountReply, { readonly ok: false }>;
type EmailCodeResult =
  { readonly ok: true; readonly link: EmailLink; readonly retryAt?: number | undefined } | Refusal;

const FAILED: Refusal = { ok: false, error: "failed" };

/** Sends a code to the person's address, or confirms the address with one. */
export async function requestEmailCode(request: EmailCodeRequest): Promise<EmailCodeResult> {
  const { base, fetch, token, link, code, report } = request;
  try {
    const path = code === undefined ? "/onboarding/email-code" : "/onboarding/email-code/verify";
    const response = await fetch(new URL(path, base).href, {
      method: "POST",
      headers: authorized(token),
      body: JSON.stringify(code === undefined ? {} : { code }),
    });
    if (!response.ok) return await readRefusal(response);
    const reply = await readJsonBody(response);
    if (code === undefined) {
      const retryAt = parseRetryAfter(response.headers.get("retry-after"));
      return { ok: true, link: { phase: "sent", email: EmailSentSchema.parse(reply).email }, retryAt };
    }
    EmailVerifiedSchema.parse(reply);
    return { ok: true, link: { phase: "verified", email: link.email } };
  } catch (error) {
    const tellsEnough = error instanceof AccountTransportError || error instanceof AccountJsonError;
    // Anything else may quote the person's address.
    report(tellsEnough ? error : new Error("Email-code request failed"), "main.account.email-code");
    return FAILED;
  }
}

const RefusalSchema = z.object({ error: z.enum(["invalid_request", "rate_limited"]) });
const REFUSAL_STATUS = { invalid_request: 400, rate_limited: 429 } as const;

async function readRefusal(response: Response): Promise<Refusal> {
  const { status, headers } = response;
  if ([502, 503, 504].includes(status)) return FAILED;
  if (status === 401 || status === 403) return { ok: false, error: "signed_out" };
  const { data } = RefusalSchema.safeParse(await readJsonBody(response));
  if (!data || REFUSAL_STATUS[data.error] !== status) return FAILED;
  const retryAt = parseRetryAfter(headers.get("retry-after"));
  return { ok: false, error: data.error, ...(retryAt !== undefined && { retryAt }) };
}

/** A header names seconds or a date. */
export function parseRetryAfter(header: string | null, now = Date.now()): number | undefined {
  if (header === null) return undefined;
  const at = /^\d+$/.test(header) ? now + Number(header) * 1000 : Date.parse(header);
  return Number.isFinite(at) ? at : undefined;
}
