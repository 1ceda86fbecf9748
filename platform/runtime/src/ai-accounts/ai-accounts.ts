import { randomUUID } from "node:crypto";
import type { HarnessAccountResult, HarnessMembershipResult } from "@mivo/shared/engines/account";
import { appScopeOfRecord } from "@mivo/shared/records/owner-scope";
import { type EngineId, EngineIdSchema } from "@mivo/shared/records/product-fields";
import { isAtWork } from "@mivo/shared/runtime/session-work";
import type { RuntimeContext } from "../context";
import { AI_APPS } from "../harness/apps";
import { runToEnd } from "../harness/child";
import { appEnvironment, type Environment, findCommand, folderForLooks } from "../harness/environment";
import { listProviders, setProviderKey } from "../harness/opencode-providers";
import { refuse } from "../refusal";
import { type FoundIdentity, readIdentity } from "./identity";
import type { Membership } from "./membership";

/** The person's accounts at the makers of AI apps, and the apps of the person's own account here. */
export interface AiAccounts {
  read(harness: string): Promise<HarnessAccountResult>;
  /** Someone is about to sign in; while the app is at work for somebody, they wait. */
  prepare(harness: string, operation: string | undefined): Promise<HarnessAccountResult>;
  finish(harness: string, operation: string | undefined): Promise<HarnessAccountResult>;
  cancel(operation: string | undefined): HarnessAccountResult;
  add(scope: string, harness: string): Promise<HarnessMembershipResult>;
  /** Stops the account's work with the app. Unless another account of this computer has it, too, the app is signed out. */
  remove(scope: string, harness: string): Promise<HarnessMembershipResult>;
}

const LOGOUT_TIMEOUT_MS = 30_000;

/** The apps whose own command signs out. Cursor belongs to its editor, which stays signed in. */
const LOGOUT_ARGUMENTS: Readonly<Partial<Record<EngineId, readonly string[]>>> = {
  claude: ["auth", "logout"],
  codex: ["logout"],
};

type Login = NonNullable<HarnessMembershipResult["login"]>;
const kept = (reason: Extract<Login, { status: "login_kept" }>["reason"]): Login => ({
  status: "login_kept",
  reason,
});

export function createAiAccounts(
  context: Pick<
    RuntimeContext,
    "directory" | "harnesses" | "sessions" | "records" | "notices" | "fenceForLooks" | "ownership"
  >,
  membership: Membership,
  environment: Environment,
): AiAccounts {
  const { directory } = context;
  /** Who was signed in before a sign-in that has not ended. */
  const before = new Map<string, FoundIdentity>();
  /** The same sign-ins: whether there was nobody whose work they could disturb. */
  const wasSignedOut = new Map<string, boolean>();

  const idOf = (harness: string): EngineId =>
    EngineIdSchema.safeParse(harness).data ??
    refuse("harness_not_found", "There is no such AI app", { harness });
  const identify = async (id: EngineId) =>
    readIdentity(id, directory, environment, await context.fenceForLooks());
  const atWork = (id: EngineId) =>
    context.sessions.statuses().filter(({ harness, state }) => harness === id && isAtWork(state));
  const look = async (id: EngineId) => {
    const [harness] = await context.harnesses.list({ harness: id, refresh: true });
    return harness ?? refuse("harness_not_found", "There is no such AI app", { harness: id });
  };

  /** Whoever was set to work with the app has Mivo choose again. */
  function unpin(scope: string, id: EngineId): void {
    const { records } = context;
    for (const coworker of records.known("coworkers", { engine: id }))
      if (appScopeOfRecord(coworker.value) === scope)
        records.change("coworkers", coworker.id, (value) => ({ ...value, engine: null, model: null }));
  }

  async function signOut(id: EngineId): Promise<Login> {
    if (id === "opencode") {
      const own = listProviders(directory).filter(({ key_set }) => key_set);
      for (const provider of own) setProviderKey(directory, provider.id, null);
      return { status: own.length > 0 ? "deleted" : "absent" };
    }
    if ((await look(id)).logged_in === false) return { status: "absent" };
    const args = LOGOUT_ARGUMENTS[id];
    const path = findCommand(AI_APPS[id].command, environment);
    if (!args || path === null) return kept("unqualified_store");
    const options = {
      env: appEnvironment(environment),
      cwd: folderForLooks(environment),
      timeoutMs: LOGOUT_TIMEOUT_MS,
    };
    const end = await runToEnd(path, args, options);
    if (end?.code !== 0) return kept("mutation_failed");
    const { logged_in } = await look(id);
    if (logged_in === null) return kept("readiness_unconfirmed");
    return logged_in ? kept("mutation_failed") : { status: "deleted" };
  }

  return {
    async read(harness) {
      const { identity } = await identify(idOf(harness));
      return { identity };
    },
    async prepare(harness, operation = randomUUID()) {
      const id = idOf(harness);
      if (atWork(id).length > 0) {
        const isSignedOut = wasSignedOut.get(operation) ?? (await look(id)).logged_in === false;
        wasSignedOut.set(operation, isSignedOut);
        if (!isSignedOut) return { ready: false, waiting: "active_turns", operation_id: operation };
      }
      before.set(operation, await identify(id));
      return { ready: true, operation_id: operation };
    },
    async finish(harness, operation = "") {
      const id = idOf(harness);
      const earlier = before.get(operation);
      if (!earlier) refuse("invalid_state", "No such sign-in was prepared", { harness });
      const [{ identity, check }] = await Promise.all([identify(id), look(id)]);
      before.delete(operation);
      wasSignedOut.delete(operation);
      const isSame = JSON.stringify(earlier.identity) === JSON.stringify(identity);
      if (!isSame) context.harnesses.forget(id);
      return {
        identity,
        changed: identity === null ? null : !isSame,
        ...(check && { status: "unverified", identity_check: check }),
      };
    },
    cancel(operation = "") {
      before.delete(operation);
      wasSignedOut.delete(operation);
      return {};
    },
    async add(scope, harness) {
      const id = idOf(harness);
      const { installed, logged_in } = await look(id);
      if (!installed) refuse("harness_not_installed", "The AI app is not installed", { harness });
      if (logged_in === false) refuse("login_required", "The AI app needs a login", { harness });
      membership.set(scope, id, true);
      context.notices.publish({ type: "tools" });
      return { status: "added" };
    },
    async remove(scope, harness) {
      const id = idOf(harness);
      const isShared = membership.others(scope, id).length > 0;
      const toEnd = () =>
        atWork(id).filter(({ session_id }) => !isShared || !context.ownership.isOthers(session_id));
      await Promise.all(toEnd().map(({ session_id }) => context.sessions.cancel(session_id, true)));
      if (toEnd().length > 0) return { status: "removing" };
      const leave = () => (isShared ? kept("used_by_others") : signOut(id));
      const login = id === "cursor" ? undefined : await leave();
      membership.set(scope, id, false);
      unpin(scope, id);
      context.harnesses.forget(id);
      context.harnesses.setPicks({ harness: id, disabled_models: [] });
      context.notices.publish({ type: "tools" });
      return { status: "removed", affected_harnesses: [id], ...(login && { login }) };
    },
  };
}
