/*
 * Takes an app through a sign-in in three steps: prepare until its work is done, run the sign-in
 * itself, then finish, or cancel if no finished result came. The steps share one operation id, and
 * one controller both ends the polling and is passed to the sign-in. The account is checked again
 * after waiting, because the person may have moved on, and a failure is told only where it is
 * still wanted.
 */
import type { HarnessAccountResult } from "@mivo/shared/engines/account";
import { pause } from "@mivo/shared/values/pause";
import { toastAccountUnverified, toastNowUsing } from "../actions/account-actions";
import { runEngineSignIn, type SignInOutcome } from "../actions/sign-in";
import { toastEngineSignInFailed } from "../actions/sign-in-ends";
import { openEngineSignIn } from "../actions/sign-in-focus";
import { callHarnessAccount, identityLabel } from "../apps/account";
import { refreshHarnesses } from "../apps/harness-refresher";
import { saveEngineSignInTime } from "../apps/missed-sign-ins";
import type { EngineAccount } from "./engine-account";

const WORK_POLL_MS = 1000;

/** "waiting": the app still has work to finish, which another account would disturb. */
export type AccountSignInPhase = "preparing" | "waiting" | "signingIn";

interface AccountSignInOptions {
  readonly controller: AbortController;
  /** Digests of the codes pasted for Antigravity so far. */
  readonly codeHashes: Set<string>;
  readonly onPhase: (phase: AccountSignInPhase) => void;
  readonly onIdentity: (label: string | null) => void;
}

/** Signs in to the app and tells the person how it went. True when they want to begin anew. */
export async function signInToAccount(
  account: EngineAccount,
  options: AccountSignInOptions,
): Promise<boolean> {
  const { engine, isCurrent } = account;
  const { controller, onPhase } = options;
  // The helper below reads this when it is called, so an id that prepare takes from an answer also
  // holds for finish and cancel.
  let operationId: string = crypto.randomUUID();
  const ask = (action: "prepare" | "finish" | "cancel") =>
    callHarnessAccount(account, engine, action, operationId);

  /** Whether the app has nothing to do any more. */
  async function prepare(): Promise<boolean> {
    const { signal } = controller;
    onPhase("preparing");
    while (!signal.aborted) {
      const answer = await ask("prepare");
      if (!answer.ok) return false;
      operationId = answer.data.operation_id ?? operationId;
      if (!isCurrent() || signal.aborted) return false;
      if (answer.data.ready) return true;
      // Neither ready nor waiting for something counts as a failure, so it is not asked again.
      if (answer.data.waiting === undefined) return false;
      onPhase("waiting");
      await pause(WORK_POLL_MS, signal);
    }
    return false;
  }

  async function finish(): Promise<HarnessAccountResult | null> {
    const answer = await ask("finish");
    if (!answer.ok) return null;
    // The result is returned even when the owner has changed; only the label, the saved time and
    // the refresh are left out.
    if (account.isSameOwner()) await takeOver(account, answer.data, options);
    return answer.data;
  }

  let outcome: SignInOutcome | null = null;
  if (await prepare()) {
    onPhase("signingIn");
    outcome = await runEngineSignIn(engine, { ...options, operationId, client: account.client });
  }
  const finished = outcome?.kind === "signedIn" ? await finish() : null;
  // Comes before the return for a restart, so that a run without a finished result asks to cancel
  // first, even after a failed prepare.
  if (!finished) await ask("cancel");

  if (outcome?.kind === "restart") return true;
  const end = outcome && "end" in outcome ? outcome.end : undefined;
  // A reconnected end is told even after an abort; anything else only if nobody gave up and the
  // account is still current.
  const isWanted =
    end === "reconnected" || (!controller.signal.aborted && end !== "cancelled" && isCurrent());
  if (isWanted && finished?.status === "unverified") toastAccountUnverified();
  else if (isWanted && !finished) toastEngineSignInFailed(engine, () => openEngineSignIn(engine, end), end);
  return false;
}

async function takeOver(
  { engine, isCurrent, isSameOwner }: EngineAccount,
  { identity, changed }: HarnessAccountResult,
  { onIdentity }: AccountSignInOptions,
) {
  const label = identityLabel(identity);
  // The label and the toast belong to the account on view, but the time below is saved even if
  // that has changed.
  if (isCurrent()) {
    onIdentity(label);
    if (changed && label !== null) toastNowUsing(label);
  }
  await saveEngineSignInTime(engine);
  if (isSameOwner()) await refreshHarnesses(true, false, engine);
}
