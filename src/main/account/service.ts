import {
  type AccountEvent,
  type AccountReply,
  type AccountRequest,
  type EmailLink,
  OnboardingSchema,
} from "@mivo/shared/account/contract";
import { createSerialQueue } from "@mivo/shared/values/serial-queue";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { buildSettings } from "../app/build-settings";
import { waitWithTimeout } from "../process/runner";
import {
  type AccountFetch,
  AccountHttpError,
  createAccountApi,
  createAccountReporter,
  isSignedOut,
  isUpdateRequired,
  withTransportErrors,
} from "./api";
import { requestEmailCode } from "./email-code";
import { endSessionUrl, revokeRefreshToken } from "./oidc";
import { createAccountSession, type SessionOptions } from "./session";
import type { SignInRequest, SignInResult } from "./sign-in";
import { SecureStorageError } from "./vault";

/** With the picture's wait it stays below the page's own limit, after which a person looks signed out. */
const LATE_REFRESH_MS = 3000;
const REVOKE_LIMIT_MS = 3000;

interface AccountServiceOptions
  extends Pick<
    SessionOptions,
    "organizationToken" | "vault" | "avatar" | "verified" | "select" | "profileOf"
  > {
  /** Origin of the account API. */
  readonly base: string;
  readonly fetch: AccountFetch;
  readonly isOnline: () => boolean;
  /** Opens an address in the person's browser; `onRefused` hears later if there is none that does. */
  readonly open: (url: string, onRefused?: () => void) => Promise<void>;
  readonly signIn: (request: SignInRequest) => Promise<SignInResult>;
  readonly notify: (event: AccountEvent) => void;
  /** A read found nobody signed in. */
  readonly clearScheduleAccount: () => void;
  /** Drops what was fetched in the name of the account. */
  readonly invalidate: () => void;
}

export interface AccountService {
  /** Never fails. */
  request(request: AccountRequest): Promise<AccountReply>;
  /** A token for the account API and the Runtime; null while nobody is signed in. Fails without the service. */
  platformToken(): Promise<string | null>;
}

interface SignInRun {
  readonly abort: AbortController;
  readonly reply: Promise<AccountReply>;
  /** The page that was opened in the browser. */
  url?: string;
  /** From then on the person is signed in, and a cancel comes too late. */
  isDecided?: true;
}

const FAILED: AccountReply = { ok: false, error: "failed" };
const SIGNED_OUT: AccountReply = { ok: false, error: "signed_out" };

/** The signed-in account, for the page and for whatever speaks to our services in its name. */
export function createAccountService(options: AccountServiceOptions): AccountService {
  const { base, open, notify, invalidate } = options;
  const fetch = withTransportErrors(options.fetch);
  const report = createAccountReporter(options.isOnline);
  const api = createAccountApi(base, fetch);
  const session = createAccountSession({ ...options, api, fetch, report });

  let signInRun: SignInRun | undefined;
  /** A sign-in that waits for its e-mail address to be confirmed. */
  let emailLink: EmailLink | undefined;
  let onboardingToken: string | undefined;
  let lastApiError: AccountHttpError | undefined;
  /** The last refresh that took too long. */
  let lateRefresh: Promise<void> | undefined;

  const current = (): AccountReply => ({ ok: true, ...session.state(), ...(emailLink && { emailLink }) });
  const leaveEmailCode = () => {
    emailLink = undefined;
    onboardingToken = undefined;
  };

  // One after another

  const enqueue = createSerialQueue();

  const answer = (job: () => Promise<AccountReply>): Promise<AccountReply> => job().catch(failureReply);

  const failureReply = (error: unknown): AccountReply => {
    if (isUpdateRequired(error)) {
      if (session.isConfirmed()) invalidate();
      session.refuse();
      return { ok: false, error: "update_required" };
    }
    const message = error instanceof Error ? error.message : "";
    if (message !== "email_required" && message !== "signed_out") report(error, "main.account.request");
    return message === "email_required" || message === "secure_storage"
      ? { ok: false, error: message }
      : FAILED;
  };

  /** A file that cannot be read any more must not keep a person from signing in anew, or out. */
  const readStoredIfPossible = async () => {
    try {
      await session.readStored();
    } catch (error) {
      if (error instanceof SecureStorageError) throw error;
      report(error, "main.account.request");
    }
  };

  // Signing in

  const startSignIn = (): SignInRun => {
    const run: SignInRun = {
      abort: new AbortController(),
      // It waits for what was asked before, but nothing waits for it: it may take the person minutes.
      reply: enqueue(async () => {})
        .then(() => answer(() => signIn(run)))
        .finally(() => {
          signInRun = undefined;
        }),
    };
    return run;
  };

  const signIn = async (run: SignInRun): Promise<AccountReply> => {
    await readStoredIfPossible();
    const direct = emailLink?.phase === "verified";
    leaveEmailCode();
    const reply = await untilAborted(finishSignIn(run, direct), run.abort.signal);
    if (!reply) throw new Error("failed", { cause: run.abort.signal.reason });
    return reply;
  };

  const openSignInPage = (url: string) =>
    open(url, () => {
      if (signInRun?.url === url) notify({ event: "unopened", address: url });
    });

  const showInBrowser = async (url: string) => {
    await openSignInPage(url);
    notify({ event: "opened" });
  };

  const finishSignIn = async (run: SignInRun, direct: boolean): Promise<AccountReply> => {
    const { signal } = run.abort;
    const openPage = (url: string) => {
      run.url = url;
      return showInBrowser(url);
    };
    const result = await options.signIn({ open: openPage, fetch, signal, direct });
    // The browser has done its part, and its page leads nowhere any more.
    delete run.url;
    const { access_token } = result.tokens;
    const onboarding = await api("/onboarding", access_token, OnboardingSchema, {});
    signal.throwIfAborted();
    if (onboarding.onboarded) {
      await session.adopt(result, onboarding.organization_id, () => {
        signal.throwIfAborted();
        run.isDecided = true;
      });
      return current();
    }
    onboardingToken = access_token;
    emailLink =
      "email" in onboarding
        ? { phase: "required", email: onboarding.email }
        : { phase: "verified", email: null };
    session.hide();
    return current();
  };

  // Everything else

  const signOut = async (): Promise<AccountReply> => {
    await readStoredIfPossible();
    leaveEmailCode();
    const stored = session.stored();
    if (stored) {
      const revoked = revokeRefreshToken(stored.refresh_token, fetch).catch((error) =>
        report(error, "main.account.revoke"),
      );
      // Nobody has to stay signed in because the service is silent.
      await waitWithTimeout(revoked, REVOKE_LIMIT_MS);
      await open(endSessionUrl()).catch((error) => report(error, "main.account.end-session"));
    }
    await session.forget();
    return current();
  };

  const emailCode = async (code?: string): Promise<AccountReply> => {
    if (!onboardingToken || !emailLink) return SIGNED_OUT;
    const result = await requestEmailCode({
      base,
      fetch,
      report,
      code,
      token: onboardingToken,
      link: emailLink,
    });
    if (!result.ok) return result;
    emailLink = result.link;
    if (emailLink.phase === "verified") onboardingToken = undefined;
    return result.retryAt === undefined ? current() : { ...current(), retryAt: result.retryAt };
  };

  const read = async (): Promise<AccountReply> => {
    if (emailLink) return current();
    if (!session.stored()) {
      options.clearScheduleAccount();
      return current();
    }
    const refresh = session.refresh();
    // Who is signed in shows already. Whoever asks next, such as the page at its start, need not wait for it anew.
    if (refresh === lateRefresh && session.isOffline()) return current();
    try {
      await waitInTime(refresh);
    } catch (error) {
      if (isUpdateRequired(error)) throw error;
      if (isSignedOut(error)) {
        invalidate();
        await session.forget();
      } else {
        lastApiError = error instanceof AccountHttpError ? error : undefined;
        report(error, "main.account.restore");
        await session.showStored();
      }
    }
    return current();
  };

  /** A refresh that takes too long goes on by itself; the next read finds what it brought. */
  const waitInTime = async (refresh: Promise<void>) => {
    if (await waitWithTimeout(refresh, LATE_REFRESH_MS)) return;
    lateRefresh = refresh;
    refresh.catch((error) => report(error, "main.account.late-refresh"));
    throw Object.assign(new Error("failed"), { code: "runtime_unreachable" });
  };

  const perform = async (request: Exclude<AccountRequest, { op: "signIn" | "cancel" | "reopen" }>) => {
    if (request.op === "signOut") return signOut();
    await session.readStored();
    switch (request.op) {
      case "read":
        return read();
      case "sendEmailCode":
        return emailCode();
      case "verifyEmailCode":
        return emailCode(request.code);
      case "leaveEmailCode":
        leaveEmailCode();
        return current();
      case "contact":
        await open(buildSettings.contactAddress);
        return current();
    }
  };

  /** Somebody who started without the service is signed in, too. */
  const isSignedIn = () => session.isConfirmed() || session.isOffline();

  const readPlatformToken = async () => {
    if (!isSignedIn()) return null;
    await read();
    if (session.isOffline()) throw new Error("Platform unavailable", { cause: lastApiError });
    return session.isConfirmed() ? session.latestAccessToken() : null;
  };

  return {
    async request(request) {
      // One that is running has done so, and what it brings must stay.
      if (!signInRun && (request.op === "signIn" || request.op === "signOut")) {
        session.outdate();
        invalidate();
      }
      switch (request.op) {
        case "cancel":
          if (signInRun?.isDecided) return signInRun.reply;
          signInRun?.abort.abort();
          if (signInRun) delete signInRun.url;
          return current();
        case "reopen":
          if (signInRun?.url === undefined) return FAILED;
          return openSignInPage(signInRun.url).then(current, () => FAILED);
        case "signIn":
          // A page that was loaded anew does not know of the browser's.
          if (signInRun?.url !== undefined) void showInBrowser(signInRun.url).catch(() => {});
          signInRun ??= startSignIn();
          return signInRun.reply;
        default:
          return signInRun ? current() : enqueue(() => answer(() => perform(request)));
      }
    },

    async platformToken() {
      if (!isSignedIn()) return null;
      const token = session.accessToken();
      if (token !== null && !session.isOffline()) return token;
      try {
        return await enqueue(readPlatformToken);
      } catch (error) {
        const cause = error instanceof Error ? error.cause : undefined;
        report(cause instanceof AccountHttpError ? cause : error, "main.account.platform-token");
        throw error;
      }
    },
  };
}
