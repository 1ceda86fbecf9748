import type { EngineId } from "@mivo/shared/records/product-fields";
import { createExternalStore, setStoreEntry } from "@mivo/shared/stores/external-store";
import { useMemo } from "react";
import { useStore } from "../../hooks/use-store";
import { findHarness, getHarnesses, setHarnesses } from "../../stores/harnesses";
import { answerWhile, currentOwner, useOwnerKey } from "../../stores/owner-key";
import { toggleErrorToast } from "../../ui/toasts";
import { type AccountCaller, callHarnessMembership, hasAppAccount, membershipCaller } from "../apps/account";
import { refreshHarnesses } from "../apps/harness-refresher";
import { withHarness } from "../apps/harness-requests";
import { isLoginRequiredCode } from "../apps/login-detection";
import { AI_APP_CATALOG } from "../apps/names";
import type { EngineAction } from "../status/rows";
import { tellAccountOf } from "./log-in";
import { runEngineAction } from "./run-action";
import { toastEngineSignInFailed } from "./sign-in-ends";

// AI apps on their way into the person's account.

/** Says that an app could not be added, until it is. */
function toastEngineAddFailed(engine: EngineId, added: boolean, retry: () => void): void {
  const key = "engines.action.addFailed";
  const values = { engine: AI_APP_CATALOG[engine].name };
  toggleErrorToast(added, { key, values }, { key: `${key}:${engine}`, retry });
}

/** Adds the apps that the person chose to their account, one after the other; false once one is refused. */
export async function addEnginesToAccount(engines: readonly EngineId[], retry: () => void): Promise<boolean> {
  const caller = membershipCaller();
  if (!caller) return true;
  for (const engine of engines) {
    const answer = await callHarnessMembership(caller, engine, "add");
    if (answer.ok && answer.data.status === "added") continue;
    toastEngineSignInFailed(engine, retry);
    return false;
  }
  return true;
}

export type PendingEngine = "checking" | "adding";

export interface EngineActions {
  readonly run: (engine: EngineId, action: EngineAction | "add") => void;
  /** What goes on with apps, beside what their status says. */
  readonly pending: ReadonlyMap<EngineId, PendingEngine>;
}

/** What the buttons of the settings do: an app that the person signs in to is then added to their account. */
export function useEngineActions(): EngineActions {
  const owner = useOwnerKey();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another owner starts without what was going on.
  const runner = useMemo(createEngineActionRunner, [owner]);
  return { run: runner.run, pending: useStore(runner.pending) };
}

function createEngineActionRunner() {
  const pending = createExternalStore<ReadonlyMap<EngineId, PendingEngine>>(new Map());
  const isCurrent = currentOwner();

  async function whilePending(engine: EngineId, kind: PendingEngine, work: () => Promise<unknown>) {
    if (!isCurrent() || pending.getSnapshot().has(engine)) return;
    setStoreEntry(pending, engine, kind);
    await work();
    setStoreEntry(pending, engine, null);
  }

  const add = (caller: AccountCaller, engine: EngineId, afterSignIn: boolean) =>
    whilePending(engine, "adding", async () => {
      const answer = await answerWhile(isCurrent, callHarnessMembership(caller, engine, "add"));
      if (!answer) return;
      const isAdded = answer.ok && answer.data.status === "added";
      const again = () => void add(caller, engine, afterSignIn);
      if (!afterSignIn) {
        const needsLogin = !answer.ok && isLoginRequiredCode(answer.error.code);
        const look = () => void refreshHarnesses(true, false, engine);
        toastEngineAddFailed(engine, isAdded, needsLogin ? look : again);
      } else if (!isAdded) toastEngineSignInFailed(engine, again);
      if (!isAdded) return;
      showAdded(engine);
      if (engine !== "opencode" && hasAppAccount(engine)) await tellAccountOf(caller, engine, isCurrent);
    });

  async function run(engine: EngineId, action: EngineAction | "add") {
    if (pending.getSnapshot().has(engine)) return;
    const caller = membershipCaller();
    if (action === "add") return caller ? add(caller, engine, false) : undefined;
    if (action === "checkAgain")
      return whilePending(engine, "checking", () => runEngineAction(engine, action));
    if (action === "install" || !caller) return runEngineAction(engine, action);
    return runEngineAction(engine, action, { onSignedIn: () => void add(caller, engine, true) });
  }
  return { pending, run: (engine: EngineId, action: EngineAction | "add") => void run(engine, action) };
}

/** Until the Runtime lists it as added. */
function showAdded(engine: EngineId) {
  const harness = findHarness(engine);
  if (harness) setHarnesses(withHarness(getHarnesses(), { ...harness, added: true }));
}
