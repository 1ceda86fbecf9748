import { type Account, type Me, MeSchema, type Profile } from "@mivo/shared/account/contract";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { createSerialQueue } from "@mivo/shared/values/serial-queue";
import { waitWithTimeout } from "../process/runner";
import { type AccountApi, type AccountFetch, type AccountReporter, isSignedOut } from "./api";
import type { AvatarCache } from "./avatar";
import { exchangeToken, readRefreshedProfile, type TokenResponse } from "./oidc";
import type { SignInResult } from "./sign-in";
import type { AccountVault, StoredAccount } from "./vault";

/** An access token is left alone shortly before it ends, so that it does not end on the way. */
const ACCESS_TOKEN_MARGIN_MS = 60_000;
/** The page waits for its account, and the picture is the least of it. */
const PICTURE_WAIT_MS = 1000;

export interface ConfirmedAccount {
  readonly account: Account;
  readonly name: string | null;
  /** Whether the organisation allows telemetry. */
  readonly telemetry: boolean;
  /** After a sign-in: who was signed in before. */
  readonly previousUserId?: string | undefined;
}

export interface SessionOptions {
  readonly api: AccountApi;
  readonly fetch: AccountFetch;
  /** Whether tokens are asked for in the name of the person's organisation. */
  readonly organizationToken: boolean;
  readonly vault: AccountVault;
  readonly avatar: AvatarCache;
  /** Hears each confirmation by the account service, and null once nobody is signed in. */
  readonly verified: (confirmed: ConfirmedAccount | null) => void;
  /** Hears whose account it is from now on. Nothing waits for what it starts. */
  readonly select: (account: Account | null) => void;
  readonly profileOf?: typeof readRefreshedProfile;
  readonly report: AccountReporter;
}

interface AccessToken {
  readonly token: string;
  readonly expiresAt: number;
}

const toAccessToken = ({ access_token, expires_in = 0 }: TokenResponse): AccessToken => ({
  token: access_token,
  expiresAt: Date.now() + expires_in * 1000,
});

/**
 * The signed-in person: their account file, tokens and profile. A refresh token is good for one use, so the next one
 * is saved before anything else happens.
 */
export function createAccountSession(options: SessionOptions) {
  const { api, fetch, organizationToken, vault, avatar, verified, select, report } = options;
  const { profileOf = readRefreshedProfile } = options;

  let stored: StoredAccount | null = null;
  let isRead = false;
  let view: Account | null = null;
  let profile: Profile | undefined;
  let access: AccessToken | undefined;
  let isConfirmed = false;
  let isOffline = false;
  /** Raised by each sign-in and sign-out: what began before may change nothing that is shown. */
  let generation = 0;
  let refreshing: { readonly generation: number; readonly done: Promise<void> } | undefined;
  /** Not fetched again until the next sign-in. */
  let failedPicture: string | undefined;

  // The account file

  /** Changes to the file follow each other, so that it ends as what is stored. */
  const write = createSerialQueue();
  const keep = (account: StoredAccount) => {
    stored = account;
    return write(() => vault.save(account));
  };
  /** Puts another account, or none, in the place of the stored one. It stays when that fails. */
  const replace = async (next: StoredAccount | null) => {
    const previous = stored;
    stored = next;
    try {
      await write(() => (next ? vault.save(next) : vault.clear()));
    } catch (error) {
      if (stored === next) stored = previous;
      throw error;
    }
    isRead = true;
    return previous;
  };

  // Tokens

  const spendRefreshToken = (refresh_token: string, organization_id: string) =>
    exchangeToken(
      { grant_type: "refresh_token", refresh_token, ...(organizationToken && { organization_id }) },
      fetch,
    );

  /** Nothing when a sign-in or sign-out came between. */
  const renewToken = async (account: StoredAccount, isOutdated: () => boolean) => {
    const tokens = await spendRefreshToken(account.refresh_token, account.organization_id);
    // The exchanged token is used up. Even a sign-in that was begun meanwhile may still be given up.
    if (stored?.refresh_token !== account.refresh_token) return undefined;
    await keep({ ...stored, refresh_token: tokens.refresh_token });
    if (isOutdated()) return undefined;
    access = toAccessToken(tokens);
    if (tokens.id_token) await updateProfile(tokens.id_token, account.user_id, isOutdated);
    return isOutdated() ? undefined : access.token;
  };

  const updateProfile = async (idToken: string, userId: string, isOutdated: () => boolean) => {
    const fresh = await profileOf(idToken, userId, fetch).catch((error) => {
      report(error, "main.account.refreshed-profile");
      return null;
    });
    if (!fresh || !stored || isOutdated()) return;
    const updated: StoredAccount = {
      ...stored,
      picture_url: fresh.picture_url ?? stored.picture_url,
      provider: fresh.provider ?? stored.provider,
      name: fresh.name ?? stored.name,
    };
    if (!structurallyEqual(updated, stored)) await keep(updated);
  };

  // Refreshing

  const refreshNow = async (): Promise<void> => {
    const account = stored;
    if (!account) return;
    const started = generation;
    const isOutdated = () => generation !== started;

    let me = access && hasLife(access) ? await readMe(access.token) : undefined;
    if (!me) {
      const token = await renewToken(account, isOutdated);
      if (token === undefined) return;
      me = await api("/me", token, MeSchema);
    }
    if (isOutdated() || !stored) return;
    if (me.organization_id !== account.organization_id) throw new Error("failed");

    const { email, telemetry } = me;
    if (email !== stored.email || telemetry !== stored.runtime_telemetry?.telemetry)
      await keep({ ...stored, email, runtime_telemetry: { telemetry } });
    if (isOutdated()) return;
    await show(me, account.user_id, { name: stored.name });
  };

  /** Nothing when the service no longer takes the token: a new one may do. */
  const readMe = (token: string): Promise<Me | undefined> =>
    api("/me", token, MeSchema).catch((error) => {
      if (!isSignedOut(error)) throw error;
      return undefined;
    });

  const show = async (
    { onboarded: _, telemetry, ...account }: Me,
    user_id: string,
    details: Pick<ConfirmedAccount, "name" | "previousUserId">,
  ) => {
    view = { ...account, user_id };
    isConfirmed = true;
    isOffline = false;
    verified({ account: view, telemetry, ...details });
    select(view);
    await loadProfile();
  };

  const loadProfile = async () => {
    const account = stored;
    if (!account || !(account.picture_url || account.provider || account.name)) {
      profile = undefined;
      return;
    }
    const { picture_url, provider, name } = account;
    const load = async () => {
      const hasFailed = picture_url !== null && picture_url === failedPicture;
      const picture = hasFailed ? null : await avatar.load(picture_url);
      if (stored?.user_id !== account.user_id || stored.picture_url !== picture_url) return;
      if (picture === null) failedPicture = picture_url ?? undefined;
      profile = { picture, provider, name };
    };
    if (!(await waitWithTimeout(load(), PICTURE_WAIT_MS))) profile = { picture: null, provider, name };
  };

  const outdate = () => {
    isConfirmed = false;
    generation += 1;
  };

  return {
    /** Whose account the page shows. */
    state: () => ({
      account: view,
      offline: isOffline,
      ...(profile && { profile }),
      ...(vault.hasLost() && { lost: true as const }),
    }),
    isConfirmed: () => isConfirmed,
    isOffline: () => isOffline,
    stored: () => stored,
    /** The current access token, if it is still good for a request. */
    accessToken: () => (access && hasLife(access) ? access.token : null),
    /** The access token of the last refresh, however short its life. */
    latestAccessToken: () => access?.token ?? null,

    /** Reads the account file, once. */
    async readStored() {
      if (isRead) return;
      stored = await vault.read();
      isRead = true;
    },

    /** Whatever runs is outdated from now on, and the account counts as unconfirmed. */
    outdate,

    /** Asks the service anew who is signed in. Any number of callers share one refresh. */
    refresh(): Promise<void> {
      if (refreshing?.generation !== generation) {
        // One that is outdated may still be exchanging the token that this one needs.
        const before = refreshing?.done.catch(() => {});
        const done = Promise.resolve(before).then(refreshNow);
        const current = { generation, done };
        refreshing = current;
        const forget = () => {
          if (refreshing === current) refreshing = undefined;
        };
        done.then(forget, forget);
      }
      return refreshing.done;
    },

    /** Takes over who has just signed in with the browser. `decide` throws when that is no longer wanted. */
    async adopt(
      { tokens, user_id, profile: claims }: SignInResult,
      organizationId: string,
      decide: () => void,
    ) {
      const kept = organizationToken ? await spendRefreshToken(tokens.refresh_token, organizationId) : tokens;
      const me = await api("/me", kept.access_token, MeSchema);
      if (me.organization_id !== organizationId) throw new Error("failed");
      decide();

      const previous = await replace({
        refresh_token: kept.refresh_token,
        user_id,
        organization_id: organizationId,
        email: me.email,
        ...claims,
        runtime_telemetry: { telemetry: me.telemetry },
      });
      generation += 1;
      access = toAccessToken(kept);
      failedPicture = undefined;
      await show(me, user_id, { name: claims.name, previousUserId: previous?.user_id });
    },

    /** Shows the account as it was stored, because the service cannot be asked. */
    async showStored() {
      if (!stored) return;
      const { user_id, organization_id, email } = stored;
      view = { user_id, organization_id, email };
      isOffline = true;
      select(view);
      await loadProfile();
    },

    /** The service does not talk to this version any more. */
    refuse() {
      isConfirmed = false;
      isOffline = false;
    },

    /** Nobody is shown while an address waits to be confirmed. */
    hide() {
      view = null;
    },

    /** Forgets the person on this computer. */
    async forget() {
      outdate();
      await replace(null);
      access = undefined;
      view = null;
      profile = undefined;
      isOffline = false;
      verified(null);
      select(null);
      await avatar.clear().catch((error) => report(error, "main.account.avatar-clear"));
    },
  };
}

const hasLife = ({ expiresAt }: AccessToken) => Date.now() < expiresAt - ACCESS_TOKEN_MARGIN_MS;
