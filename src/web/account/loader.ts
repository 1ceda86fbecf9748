/*
 * Keeps the account store in step with the main process for as long as the page follows it.
 * followAccount reads once at the start and again on focus, on coming online and after a growing
 * wait while the store says offline; the answers reach the store through runAccountOperation.
 * Pushed events go to handleAccountEvent, which reads again, updates a running sign-in or passes
 * the news to another part of the app. The function that followAccount returns has to be called to
 * end the timers, listeners and subscriptions.
 */
import { ACCOUNT_LOADING_LIMIT_MS, type AccountEvent } from "@mivo/shared/account/contract";
import { OPEN_PAGE_ROUTES } from "@mivo/shared/account/links";
import { accountPushes } from "@mivo/shared/bridge/requests/account";
import { createBackoff } from "@mivo/shared/values/backoff";
import { bridgeOf, followBridge } from "../device/bridge";
import { refreshHarnesses } from "../engines/apps/harness-refresher";
import { navigate } from "../router/router";
import { notifyFolderPicked } from "../runtime/folder-picked";
import { type ActiveHandoff, accountFlowStore, accountStore, SIGNED_OUT } from "../stores/account";
import { startStartupSpan } from "../telemetry/traces";
import { runAccountOperation } from "./operations";

const ACCOUNT_RETRY_MS = 30_000;
const ACCOUNT_RETRY_MAX_MS = 300_000;

const isSignedIn = () => accountStore.getSnapshot().phase === "signedIn";

/** Whether the account may have become another while the person was in another window. */
function isWorthReading(): boolean {
  // A granted read sets error to null, so reading on focus after a failed sign-in would wipe the
  // message before it was dealt with. While the phase is "loading" the answer is no as well.
  const { phase, error, emailLink } = accountStore.getSnapshot();
  // A browser gets a newer version only by loading the page again.
  if (error === "update_required") return bridgeOf()?.features.localHost === true;
  // The sign-in that is finished there may have begun before this page was loaded.
  const mayHaveSignedIn = error === null && !emailLink && !accountFlowStore.getSnapshot().active;
  return phase === "signedIn" || (phase === "signedOut" && mayHaveSignedIn);
}

/**
 * This goes past the isReading guard in followAccount, so it can run beside a read from there.
 */
function readIfSignedIn() {
  if (isSignedIn()) void runAccountOperation({ op: "read" });
}

/**
 * Events that come after the sign-in ended, or during another errand, change nothing.
 */
function changeSignIn(change: Partial<ActiveHandoff>) {
  const { active, failed } = accountFlowStore.getSnapshot();
  if (active?.request.op === "signIn") accountFlowStore.set({ active: { ...active, ...change }, failed });
}

/** What the main process tells of the account and of links that were followed into the app. */
export function handleAccountEvent(event: AccountEvent): void {
  switch (event.event) {
    case "expired":
      readIfSignedIn();
      break;
    case "roots":
      notifyFolderPicked();
      break;
    case "engines":
      void refreshHarnesses();
      break;
    case "opened":
      changeSignIn({ phase: "waiting" });
      break;
    case "unopened":
      // The phase is left as it is; the address is what makes HandoffAddress visible.
      changeSignIn({ address: event.address });
      break;
    case "open":
      navigate(OPEN_PAGE_ROUTES[event.page]);
      break;
    case "returned":
      if (event.to === "account") readIfSignedIn();
      break;
  }
}

/** Reads the account, and again whenever it may be another, until the returned function is called. */
export function followAccount(): () => void {
  const ended = new AbortController();
  const { signal } = ended;
  let isReading = false;
  const backoff = createBackoff(ACCOUNT_RETRY_MS, ACCOUNT_RETRY_MAX_MS);
  let retry: ReturnType<typeof setTimeout> | undefined;

  async function read() {
    if (isReading || signal.aborted) return;
    isReading = true;
    const endSpan = startStartupSpan("account");
    const isRead = await runAccountOperation({ op: "read" });
    endSpan?.(isRead ? "ok" : "error");
    // This must come before planRetry, which does nothing while a read runs. The store changes
    // during the read and calls planRetry too early, so the call below is the one that plans the
    // next try after an offline answer.
    isReading = false;
    planRetry();
  }

  function cancelRetry() {
    clearTimeout(retry);
    retry = undefined;
    backoff.reset();
  }

  function planRetry() {
    if (signal.aborted) return;
    if (!accountStore.getSnapshot().offline) return cancelRetry();
    // At most one retry waits at a time, however often the store changes, so the backoff moves on
    // once per try.
    if (isReading || retry !== undefined) return;
    retry = setTimeout(() => {
      retry = undefined;
      void read();
    }, backoff.next());
  }

  // An answer that comes after this limit is still applied and can replace the signed-out state.
  const loadingLimit = setTimeout(() => {
    if (accountStore.getSnapshot().phase === "loading") accountStore.set(SIGNED_OUT);
  }, ACCOUNT_LOADING_LIMIT_MS);
  const stopFollowing = accountStore.subscribe(planRetry);
  const stopEvents = followBridge(bridgeOf(), accountPushes.onAccountEvent, handleAccountEvent);
  const onFocus = () => {
    if (isWorthReading()) void read();
  };
  const onOnline = () => {
    if (!accountStore.getSnapshot().offline) return;
    // Dropping the waiting retry prevents a second read soon after this one, and later waits start
    // short again.
    cancelRetry();
    void read();
  };
  window.addEventListener("focus", onFocus, { signal });
  window.addEventListener("online", onOnline, { signal });
  void read();

  return () => {
    // Aborting removes both window listeners and also keeps a read that is still under way from
    // planning another retry when it ends.
    ended.abort();
    clearTimeout(retry);
    clearTimeout(loadingLimit);
    stopFollowing();
    stopEvents();
  };
}
