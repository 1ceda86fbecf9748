import type { HarnessAccountResult } from "@mivo/shared/engines/account";
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { SignInEnd } from "@mivo/shared/report/breadcrumbs";
import { pause } from "@mivo/shared/values/pause";
import { currentOwner, whenOwnerChanges } from "../../stores/owner-key";
import { dismissToastsByTitle, pushToast, showErrorToast } from "../../ui/toasts";
import { type AccountCaller, callHarnessAccount, identityLabel, membershipCaller } from "../apps/account";
import { type RefreshHarnesses, refreshHarnesses } from "../apps/harness-refresher";
import { saveEngineSignInTime } from "../apps/missed-sign-ins";
import { AI_APP_CATALOG } from "../apps/names";
import { showWorkWait } from "./login-follow";
import { askForOpenCodeKey } from "./opencode-sign-in";
import { beginEngineAction, clearEngineInstall, expireEngineLogin, setEngineNotice } from "./operations";
import { engineCheckFailed, requestEngine } from "./requests";
import { runEngineSignIn, type SignInOutcome } from "./sign-in";
import { toastEngineSignedIn, toastEngineSignInFailed } from "./sign-in-ends";

// The one way to sign in to an AI app, from whatever screen: it goes on when the person leaves that, and ends with them.

const WORK_POLL_MS = 1000;

export interface LogInOptions {
  readonly refresh?: RefreshHarnesses | undefined;
  /** Takes the next step, and says how all of it went. */
  readonly onSignedIn?: (() => void) | undefined;
  /** The screen shows by itself who is signed in. */
  readonly isShown?: boolean | undefined;
}

interface RunningSignIn {
  readonly controller: AbortController;
  readonly done: Promise<void>;
}

const running = new Map<EngineId, RunningSignIn>();

/** Signs in to an AI app and tells the person how it went. Where that is under way already, it begins anew. */
export async function signInToEngine(engine: EngineId, options: LogInOptions = {}): Promise<void> {
  const isCurrent = currentOwner("account");
  const earlier = running.get(engine);
  if (earlier) {
    earlier.controller.abort("cancelled" satisfies SignInEnd);
    await earlier.done;
  }
  if (!isCurrent() || running.has(engine)) return;
  const controller = new AbortController();
  const unwatch = whenOwnerChanges(isCurrent, () => controller.abort("owner_changed" satisfies SignInEnd));
  let wantsAnew = false;
  const done = logIn(engine, options, controller, isCurrent).then((isRestart) => {
    wantsAnew = isRestart;
  });
  running.set(engine, { controller, done });
  await done;
  unwatch();
  running.delete(engine);
  if (wantsAnew && isCurrent()) await signInToEngine(engine, options);
}

/** True when the person wants to begin anew. */
async function logIn(
  engine: EngineId,
  options: LogInOptions,
  controller: AbortController,
  isCurrent: () => boolean,
): Promise<boolean> {
  const { refresh = refreshHarnesses, onSignedIn, isShown = false } = options;
  const again = () => void signInToEngine(engine, options);
  const id = beginEngineAction(engine, "loggingIn");
  setEngineNotice(engine, false);
  const { outcome, account } = await signInAtRuntime(engine, controller);
  const isSignedIn = outcome.kind === "signedIn" && (await saysSignedIn(engine));
  if (!isCurrent()) {
    clearEngineInstall(engine, id);
    return false;
  }
  if (isSignedIn) {
    // The app counts as busy until the Runtime knows that it is signed in.
    expireEngineLogin(engine, id);
    dismissToastsByTitle("engines.signIn.failed", { engine: AI_APP_CATALOG[engine].name });
    await saveEngineSignInTime(engine);
    if (isCurrent()) await refresh(true, false, engine);
    clearEngineInstall(engine, id);
    if (!isCurrent()) return false;
    if (onSignedIn) onSignedIn();
    else if (!isShown) tellSignedIn(engine, account, again);
    return false;
  }
  clearEngineInstall(engine, id);
  if (outcome.kind === "restart") return true;
  const end = "end" in outcome ? outcome.end : undefined;
  if (outcome.kind !== "cancelled" || end === "reconnected") {
    if (end !== "expired") setEngineNotice(engine, true);
    toastEngineSignInFailed(engine, again, end);
  }
  await refresh(true, false, engine);
  return false;
}

interface SignIn {
  readonly outcome: SignInOutcome;
  /** What the Runtime found out about the account; null where it did not. */
  readonly account: HarnessAccountResult | null;
}

/**
 * The Runtime lets the app finish its work first, which another account would disturb, and forgets afterwards what it
 * knew of the earlier account.
 */
async function signInAtRuntime(engine: EngineId, controller: AbortController): Promise<SignIn> {
  if (engine === "opencode") return { outcome: await askForOpenCodeKey(), account: null };
  const operationId = crypto.randomUUID();
  const caller = membershipCaller();
  const run = () => runEngineSignIn(engine, { controller, operationId, client: caller?.client });
  if (!caller) return { outcome: await run(), account: null };
  const ask = (action: "prepare" | "finish" | "cancel") =>
    callHarnessAccount(caller, engine, action, operationId);
  const isPrepared = await prepare(engine, () => ask("prepare"), controller);
  // Whoever ended it meanwhile is answered by what runs the command, without running it.
  const outcome: SignInOutcome =
    isPrepared || controller.signal.aborted ? await run() : { kind: "failed", end: "not_run", shown: false };
  const finished = outcome.kind === "signedIn" ? await ask("finish") : null;
  if (finished?.ok) return { outcome, account: finished.data };
  await ask("cancel");
  return { outcome, account: null };
}

/** Waits until the app has nothing to do any more; false where that failed or the person gave up. */
async function prepare(
  engine: EngineId,
  ask: () => ReturnType<typeof callHarnessAccount>,
  controller: AbortController,
): Promise<boolean> {
  const { signal } = controller;
  try {
    while (!signal.aborted) {
      const answer = await ask();
      if (!answer.ok || signal.aborted) return false;
      if (answer.data.ready) return true;
      if (answer.data.waiting === undefined) return false;
      showWorkWait(engine, () => controller.abort("cancelled" satisfies SignInEnd));
      await pause(WORK_POLL_MS, signal);
    }
    return false;
  } finally {
    showWorkWait(engine, null);
  }
}

/** OpenCode only knows of sign-ins of its own, not of the keys that Mivo gives it. */
const saysSignedIn = async (engine: EngineId): Promise<boolean> =>
  engine === "opencode" || !engineCheckFailed("status", await requestEngine("status", engine));

export const toastNowUsing = (account: string): number =>
  pushToast({ tone: "success", title: { key: "engines.details.nowUsing", values: { account } } });

function tellSignedIn(engine: EngineId, account: HarnessAccountResult | null, again: () => void): void {
  const label = identityLabel(account?.identity);
  // Somebody is signed in, and nobody can tell who.
  if (account?.status === "unverified")
    showErrorToast({ key: "engines.signIn.accountUnverified" }, { retry: again });
  else if (account?.changed && label !== null) toastNowUsing(label);
  else toastEngineSignedIn(engine);
}

/** Names the account under which an app now works, where the Runtime can tell. */
export async function tellAccountOf(
  caller: AccountCaller,
  engine: EngineId,
  isCurrent: () => boolean,
): Promise<void> {
  const answer = await callHarnessAccount(caller, engine, "read");
  const identity = answer.ok ? answer.data.identity : null;
  const label = identity?.kind === "account" ? identityLabel(identity) : null;
  if (label !== null && isCurrent()) toastNowUsing(label);
}
