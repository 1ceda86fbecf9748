import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import {
  type CallbackResult,
  renderSignInCallbackPage,
  SIGN_IN_CALLBACK_CSP,
  signInRefusal,
} from "@mivo/shared/account/callback-page";
import { abortError } from "@mivo/shared/runtime/calling/call-failure";
import { currentLocale } from "../app/locale";
import type { AccountFetch } from "./api";
import {
  authorizationUrl,
  exchangeToken,
  profileFromClaims,
  type SignInProfile,
  type TokenResponse,
  verifyIdToken,
} from "./oidc";

const SIGN_IN_TIMEOUT_MS = 600_000;

/** One sign-in, as the account service asks for it. */
export interface SignInRequest {
  /** Shows the sign-in page in the person's browser. */
  readonly open: (url: string) => Promise<void>;
  readonly fetch: AccountFetch;
  readonly signal: AbortSignal;
  /** Goes straight to the sign-in of Microsoft accounts. */
  readonly direct: boolean;
}

interface SignInSettings {
  /** The link on the last page that leads back to the app; builds that register no links have none. */
  readonly returnLink: string | null;
  readonly packaged?: boolean;
}

export interface SignInResult {
  readonly tokens: TokenResponse;
  readonly user_id: string;
  readonly profile: SignInProfile;
}

/**
 * Signs a person in with their own browser. It comes back to a server on this computer that lives only as long as
 * the sign-in, and only the browser that was sent off knows the state and can bring a code that fits the verifier.
 */
export async function signInWithBrowser(
  { open, fetch, signal, direct }: SignInRequest,
  { returnLink, packaged = true }: SignInSettings,
): Promise<SignInResult> {
  const verifier = randomText();
  const state = randomText();
  const nonce = randomText();
  const callback = await listenForCallback(state, returnLink);
  const stop = () => callback.fail(cancelled());
  const timer = setTimeout(() => callback.fail(new Error("failed")), SIGN_IN_TIMEOUT_MS);
  signal.addEventListener("abort", stop, { once: true });
  if (signal.aborted) stop();
  try {
    const { redirectUri } = callback;
    const codeChallenge = createHash("sha256").update(verifier).digest("base64url");
    const url = authorizationUrl({ redirectUri, state, nonce, codeChallenge, direct });
    await open(logAuthorizeUrl(packaged, url));
    const grant = {
      grant_type: "authorization_code",
      code: await callback.code,
      code_verifier: verifier,
      redirect_uri: redirectUri,
    };
    const tokens = await exchangeToken(grant, fetch);
    if (!tokens.id_token) throw new Error("failed");
    const claims = await verifyIdToken(tokens.id_token, nonce, fetch);
    return { tokens, user_id: claims.sub, profile: profileFromClaims(claims) };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener("abort", stop);
    callback.close();
  }
}

const randomText = () => randomBytes(32).toString("base64url");

const cancelled = () => new Error("failed", { cause: abortError("cancelled") });

/** Lets a test or a person without a default browser go on by hand. */
function logAuthorizeUrl(packaged: boolean, url: string): string {
  if (!packaged && process.env.MIVO_DEV_LOG_AUTHORIZE_URL === "1") process.stdout.write(`${url}\n`);
  return url;
}

async function listenForCallback(state: string, returnLink: string | null) {
  let resolve: (code: string) => void = () => {};
  let reject: (error: Error) => void = () => {};
  const code = new Promise<string>((...settle) => {
    [resolve, reject] = settle;
  });
  // Whoever waits for the code hears of a failure; until then nobody may be waiting.
  code.catch(() => {});

  const answer = (request: IncomingMessage, response: ServerResponse) => {
    const result = readCallback(request, state);
    if (result.kind === "done") resolve(result.code);
    else if (result.kind === "denied") reject(cancelled());
    else if (result.kind === "failed") reject(new Error("failed"));
    response.writeHead(result.kind === "done" ? 200 : 400, {
      "Content-Type": "text/html; charset=utf-8",
      "Cache-Control": "no-store",
      "Content-Security-Policy": SIGN_IN_CALLBACK_CSP,
      // So that no open connection holds the server once the sign-in has ended.
      Connection: "close",
    });
    response.end(renderSignInCallbackPage(result, currentLocale(), returnLink));
  };
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  return {
    redirectUri: `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`,
    code,
    fail: reject,
    close: () => server.close(),
  };
}

type Callback =
  Exclude<CallbackResult, { readonly kind: "done" }> | { readonly kind: "done"; readonly code: string };

/** What a request to the callback server brings. Only the browser that was sent off knows the state. */
export function readCallback(
  { method, url = "/" }: Pick<IncomingMessage, "method" | "url">,
  state: string,
): Callback {
  const base = "http://127.0.0.1";
  if (!URL.canParse(url, base)) return { kind: "invalid" };
  const { pathname, searchParams } = new URL(url, base);
  if (pathname !== "/callback" || searchParams.get("state") !== state) return { kind: "invalid" };
  const error = searchParams.get("error");
  if (error !== null) return signInRefusal(error);
  const code = searchParams.get("code");
  return code && method === "GET" ? { kind: "done", code } : { kind: "invalid" };
}
