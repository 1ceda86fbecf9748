/*
 * Runs an OpenID Connect provider under one path and supplies the pages and account data it needs.
 * An authorization request sends the browser to the sign-in page; the posted form finds or adds a
 * user, stores a grant and returns control to the provider, which then issues tokens. Users,
 * signing secrets and the provider's records share one state object, which is saved after changes.
 * The result offers a request handler and a lookup from access token to owner.
 */
import { PROVIDERS } from "@mivo/shared/account/contract";
import "./node-20";

import { randomBytes, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { exportJWK, generateKeyPair } from "jose";
import Provider, { errors, type JWKS } from "oidc-provider";
import { z } from "zod";
import { readRequest, sendReply } from "./http";
import { page, signInPage } from "./sign-in-page";
import { createSignInRecords } from "./sign-in-records";
import type { State, User } from "./state";

/** The keys under which a person's account at each provider is known. */
const IDENTITY_KEYS = { google: "google", github: "github", microsoft: "azuread" } as const;

const SignInFormSchema = z.union([
  z.object({ provider: z.literal("") }),
  z.object({
    provider: z.enum(PROVIDERS),
    email: z.email().transform((email) => email.toLowerCase()),
    name: z.string().trim().min(1).max(256),
  }),
]);

/**
 * Must agree with the address that `interactions.url` builds, or the page would not be found.
 */
const INTERACTION = /^\/sign-in\/[\w-]+$/;
const MOUNT = "/oidc";

export interface SignInOptions {
  readonly origin: string;
  /** The address of the API that tokens are asked for. */
  readonly apiOrigin: string;
  readonly state: State;
  /**
   * Called for each lifetime needed, so its answer may change while the services run.
   */
  accessTokenSeconds(): number;
}

/** Who a token speaks for. */
interface TokenOwner {
  readonly userId: string;
  /** The organisation that the token was asked for, if one was named. */
  readonly organizationId: string | null;
}

/**
 * The private key must be extractable, because it is exported as JSON to be kept in the state.
 * `kid` lets a verifier choose the right public key.
 */
async function makeSecrets(): Promise<NonNullable<State["secrets"]>> {
  const { privateKey } = await generateKeyPair("ES384", { extractable: true });
  const key = { ...(await exportJWK(privateKey)), alg: "ES384", use: "sig", kid: randomUUID() };
  return { keys: [key], cookies: randomBytes(32).toString("base64url") };
}

/**
 * A user who came through `microsoft` gets an object under `azuread`, holding the user's id here,
 * the address and the name.
 */
const identityOf = ({ id, email, name, provider }: User) => ({
  [IDENTITY_KEYS[provider]]: { userId: id, details: { email, name } },
});

/** The sign-in service: OpenID Connect with a page where a person says who they are. */
export async function createSignIn({ origin, apiOrigin, state, accessTokenSeconds }: SignInOptions) {
  // Made once and then reused: with new keys, earlier ID tokens would no longer verify and browser
  // cookies would be rejected.
  if (!state.secrets) {
    state.secrets = await makeSecrets();
    state.save();
  }
  const { keys, cookies } = state.secrets;

  const provider = new Provider(`${origin}${MOUNT}`, {
    adapter: createSignInRecords(state),
    jwks: { keys } as JWKS,
    cookies: { keys: [cookies] },
    enabledJWA: { idTokenSigningAlgValues: ["ES384"] },
    scopes: ["openid", "offline_access", "urn:logto:scope:organizations"],
    claims: {
      openid: ["sub"],
      profile: ["name", "picture"],
      email: ["email", "email_verified"],
      identities: ["identities"],
    },
    // Mivo reads name and picture from the ID token alone.
    conformIdTokenClaims: false,
    extraParams: ["direct_sign_in"],
    pkce: { required: () => true },
    rotateRefreshToken: true,
    ttl: {
      AccessToken: accessTokenSeconds,
      DeviceCode: 600,
      Interaction: 3600,
      Session: 14 * 86400,
      Grant: 90 * 86400,
      RefreshToken: 90 * 86400,
      IdToken: 3600,
    },
    interactions: { url: (_ctx, { uid }) => `/sign-in/${uid}` },
    features: {
      devInteractions: { enabled: false },
      revocation: {
        enabled: true,
        // The clients are public and hold no secret, so the client id is what ties a token to its
        // client.
        allowedPolicy: (_ctx, client, token) => token.clientId === client.clientId,
      },
      resourceIndicators: {
        enabled: true,
        defaultResource: () => apiOrigin,
        // A token request that names no resource gets the one already granted.
        useGrantedResource: () => true,
        // Only the origin is compared, so a path on the API address is accepted too. `apiOrigin`
        // must be a bare origin: a trailing slash would make every comparison fail.
        getResourceServerInfo: (_ctx, resource) => {
          if (new URL(resource).origin !== apiOrigin) throw new errors.InvalidTarget();
          // Opaque tokens carry nothing readable; their owner is found by looking them up, as
          // `ownerOf` does.
          return { scope: "", accessTokenFormat: "opaque", accessTokenTTL: accessTokenSeconds() };
        },
      },
      deviceFlow: {
        enabled: true,
        charset: "base-20",
        mask: "****-****",
        // Serves the first visit, a retry and a refusal alike. The provider's form has no button,
        // so one placed outside it is tied to it by the form's id.
        userCodeInputSource: (ctx, form, _out, error) => {
          if (error?.name === "AbortedError") {
            ctx.body = page(
              "Your computer stays as it is",
              "<p>Nothing was connected. You can close this tab.</p>",
            );
            return;
          }
          const hint = error
            ? "That didn’t work. Check the code and try again."
            : "Enter the code that Mivo shows on your computer.";
          const button = `<button form="op.deviceInputForm">Continue</button>`;
          ctx.body = page("Connect your computer", `<p>${hint}</p>${form}${button}`);
        },
        // Both buttons submit the same form; only the second adds `abort`, which leads back to the
        // input page with an `AbortedError`.
        userCodeConfirmSource: (ctx, form, _client, _device, userCode) => {
          ctx.body = page(
            "Connect your computer",
            `<p>Does Mivo show this code on your computer?</p><p class="code">${userCode}</p>${form}
<button form="op.deviceConfirmForm" autofocus>Yes, connect it</button>
<button class="quiet" form="op.deviceConfirmForm" name="abort" value="yes">No</button>`,
          );
        },
        successSource: (ctx) => {
          ctx.body = page("Your computer is signed in", "<p>You can close this tab and go back to Mivo.</p>");
        },
      },
      rpInitiatedLogout: {
        enabled: true,
        // Only the first button sends `logout`, so the choice is told by whether that field is
        // there.
        logoutSource: (ctx, form) => {
          ctx.body = page(
            "Sign out of Mivo",
            `<p>Do you want to sign out in this browser too?</p>${form}
<button form="op.logoutForm" name="logout" value="yes">Sign out</button>
<button class="quiet" form="op.logoutForm">Stay signed in</button>`,
          );
        },
        postLogoutSuccessSource: (ctx) => {
          ctx.body = page("You are signed out", "<p>You can close this tab.</p>");
        },
      },
    },
    // Adds the organization only when the request names one and the token belongs to an account. A
    // user who is not onboarded has null here, so any named organization is denied. `ownerOf`
    // later reads the claim from `extra`.
    extraTokenClaims: (ctx, token) => {
      const organizationId = ctx.oidc.body?.organization_id;
      if (organizationId === undefined || !("accountId" in token)) return undefined;
      if (state.users[token.accountId]?.organizationId !== organizationId)
        throw new errors.AccessDenied("not a member of this organization");
      return { organization_id: organizationId };
    },
    // An unknown id gives undefined, which the provider takes as no such account.
    findAccount: (_ctx, id) => {
      const user = state.users[id];
      return (
        user && {
          accountId: id,
          claims: () => ({
            sub: id,
            name: user.name,
            picture: `${origin}/avatars/${id}.png`,
            email: user.email,
            email_verified: user.emailConfirmed,
            identities: identityOf(user),
          }),
        }
      );
    },
    renderError: (ctx, { error, error_description }) => {
      ctx.type = "html";
      ctx.body = page("Sign-in didn’t work", `<p>${error}: ${error_description ?? ""}</p>`);
    },
  });
  const serve = provider.callback();

  // The address decides who it is. A returning user takes the new name and provider but keeps the
  // id, organization and confirmation: someone confirmed through `google` stays confirmed when
  // coming back through `microsoft`.
  const findOrAddUser = (form: { email: string; name: string; provider: User["provider"] }): User => {
    const known = Object.values(state.users).find(({ email }) => email === form.email);
    const user: User = known
      ? { ...known, ...form }
      : {
          ...form,
          id: randomBytes(6).toString("hex"),
          organizationId: null,
          emailConfirmed: form.provider !== "microsoft",
          telemetry: true,
          brainstorm: true,
        };
    // The last of them is the one who signed in last.
    delete state.users[user.id];
    // Ids of twelve hex digits are too long to count as array indexes, so the object keeps them in
    // insertion order.
    state.users[user.id] = user;
    state.save();
    return user;
  };

  const interact = async (request: IncomingMessage, response: ServerResponse) => {
    // Ties the request to a pending authorization and throws if there is none, so a page opened on
    // its own goes no further.
    const { params } = await provider.interactionDetails(request, response);
    if (request.method !== "POST") {
      // The client can ask for one provider directly, which leaves a single button.
      const direct = params.direct_sign_in === "social:azuread";
      const body = signInPage({
        providers: direct ? ["microsoft"] : PROVIDERS,
        last: Object.values(state.users).at(-1),
      });
      return sendReply(response, { body, headers: { "content-type": "text/html; charset=utf-8" } });
    }
    const text = (await readRequest(request, origin).body()).toString("utf8");
    // Input that fits neither form throws, before any user is touched.
    const form = SignInFormSchema.parse(Object.fromEntries(new URLSearchParams(text)));
    if (form.provider === "")
      return provider.interactionFinished(request, response, { error: "access_denied" });
    const accountId = findOrAddUser(form).id;
    // The grant records consent to everything requested and is saved first, because finishing
    // refers to it by id. The provider then needs no consent page.
    const grant = new provider.Grant({ accountId, clientId: String(params.client_id) });
    grant.addOIDCScope(String(params.scope));
    const grantId = await grant.save();
    return provider.interactionFinished(request, response, { login: { accountId }, consent: { grantId } });
  };

  return {
    /** Answers a request if it is one of the sign-in's. */
    async handle(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
      // Only the path counts. `/oidc` without a further slash is not taken and falls through to
      // the other services.
      const { pathname } = new URL(request.url ?? "/", origin);
      if (INTERACTION.test(pathname)) await interact(request, response);
      else if (pathname.startsWith(`${MOUNT}/`)) {
        // The provider learns from the difference where it is mounted.
        Object.assign(request, { originalUrl: request.url, url: request.url?.slice(MOUNT.length) });
        // By now `/oidc/token` has become `/token`, while `originalUrl` keeps the full form.
        await serve(request, response);
      } else return false;
      return true;
    },
    // Gives null for a token that is unknown or has expired. An organization that was not asked
    // for also becomes null, so callers need not tell undefined apart.
    async ownerOf(accessToken: string): Promise<TokenOwner | null> {
      const token = await provider.AccessToken.find(accessToken);
      if (!token) return null;
      const organizationId = token.extra?.organization_id;
      return {
        userId: token.accountId,
        organizationId: typeof organizationId === "string" ? organizationId : null,
      };
    },
  };
}

export type SignIn = Awaited<ReturnType<typeof createSignIn>>;
