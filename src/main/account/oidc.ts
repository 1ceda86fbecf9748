import { PROVIDERS, type SignInProvider } from "@mivo/shared/account/contract";
import { z } from "zod";
import { buildSettings } from "../app/build-settings";
import { type AccountFetch, AccountHttpError, readJsonBody } from "./api";
import { isPictureUrl, type StoredAccount } from "./vault";

// The client of the sign-in service, an OpenID Connect provider.

const { signInOrigin, oidcClientId, apiOrigin } = buildSettings;

const ID_TOKEN_CLOCK_TOLERANCE_S = 60;
const ID_TOKEN_ALGORITHMS = ["ES384", "RS256"];

const SCOPE = "openid profile email identities offline_access urn:logto:scope:organizations";

export const TokenResponseSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().min(1),
  id_token: z.string().optional(),
  /** Seconds. */
  expires_in: z.number().positive().optional(),
});
export type TokenResponse = z.infer<typeof TokenResponseSchema>;

/** Open: what else a key has is for the verification. */
export const JwksSchema = z.object({ keys: z.array(z.looseObject({ kid: z.string() })) });

const endpoint = (path: string) => `${signInOrigin}/oidc${path}`;

interface AuthorizationRequest {
  readonly redirectUri: string;
  readonly state: string;
  readonly nonce: string;
  readonly codeChallenge: string;
  /** Skips the choice of a provider: the person has just confirmed a Microsoft account's address. */
  readonly direct: boolean;
}

export function authorizationUrl({ redirectUri, state, nonce, codeChallenge, direct }: AuthorizationRequest) {
  const query = new URLSearchParams({
    client_id: oidcClientId,
    redirect_uri: redirectUri,
    response_type: "code",
    scope: SCOPE,
    resource: apiOrigin,
    state,
    nonce,
    code_challenge: codeChallenge,
    code_challenge_method: "S256",
    prompt: "login consent",
    ...(direct && { direct_sign_in: "social:azuread" }),
  });
  return `${endpoint("/auth")}?${query}`;
}

/** Where the browser forgets who signed in. */
export const endSessionUrl = (): string =>
  `${endpoint("/session/end")}?${new URLSearchParams({ client_id: oidcClientId })}`;

const postForm = (fetch: AccountFetch, path: string, fields: Readonly<Record<string, string>>) =>
  fetch(endpoint(path), {
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams({ client_id: oidcClientId, ...fields }).toString(),
  });

const refused = (status: number, message = "failed") => new AccountHttpError(status, "unknown", { message });

export async function exchangeToken(
  grant: Readonly<Record<string, string>>,
  fetch: AccountFetch,
): Promise<TokenResponse> {
  const response = await postForm(fetch, "/token", { resource: apiOrigin, ...grant });
  const { ok, status } = response;
  if (!ok) throw refused(status, status === 400 || status === 401 ? "signed_out" : "failed");
  return TokenResponseSchema.parse(await readJsonBody(response));
}

export async function revokeRefreshToken(token: string, fetch: AccountFetch): Promise<void> {
  const fields = { token, token_type_hint: "refresh_token" };
  const { ok, status } = await postForm(fetch, "/token/revocation", fields);
  if (!ok) throw refused(status);
}

type IdTokenClaims = Readonly<Record<string, unknown>> & { readonly sub: string };

/** Checks who issued the token, for whom and when; with a nonce also for which sign-in. */
export async function verifyIdToken(
  token: string,
  nonce: string | null,
  fetch: AccountFetch,
): Promise<IdTokenClaims> {
  const response = await fetch(endpoint("/jwks"));
  if (!response.ok) throw refused(response.status);
  const keys = JwksSchema.parse(await readJsonBody(response));
  const { createLocalJWKSet, jwtVerify } = await import("jose");
  const { payload } = await jwtVerify(token, createLocalJWKSet(keys), {
    algorithms: ID_TOKEN_ALGORITHMS,
    issuer: `${signInOrigin}/oidc`,
    audience: oidcClientId,
    clockTolerance: ID_TOKEN_CLOCK_TOLERANCE_S,
  });
  if ((nonce !== null && payload.nonce !== nonce) || !payload.sub) throw new Error("failed");
  return { ...payload, sub: payload.sub };
}

/** What an ID token says of a person. */
export type SignInProfile = Pick<StoredAccount, "picture_url" | "name" | "provider">;

/** The profile of a token that came with a refresh, or null when it speaks of somebody else. */
export async function readRefreshedProfile(
  token: string,
  userId: string,
  fetch: AccountFetch,
): Promise<SignInProfile | null> {
  const claims = await verifyIdToken(token, null, fetch);
  return claims.sub === userId ? profileFromClaims(claims) : null;
}

/** The sign-in service's names for each provider. */
const IDENTITY_KEYS: Readonly<Record<SignInProvider, readonly string[]>> = {
  google: ["google"],
  github: ["github"],
  microsoft: ["azuread", "azuread-oidc", "microsoft"],
};

const ClaimsSchema = z.object({
  picture: z.string().refine(isPictureUrl).nullable().catch(null),
  name: z.string().trim().min(1).max(256).nullable().catch(null),
  identities: z.record(z.string(), z.unknown()).catch({}),
});

export function profileFromClaims(claims: Readonly<Record<string, unknown>>): SignInProfile {
  const { picture, name, identities } = ClaimsSchema.parse(claims);
  const provider = PROVIDERS.find((id) => IDENTITY_KEYS[id].some((key) => Object.hasOwn(identities, key)));
  return { picture_url: picture, name, provider: provider ?? null };
}
