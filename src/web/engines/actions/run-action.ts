/*
 * Runs what an AI app's button stands for: a new check, an install or a sign-in. Checks and
 * sign-ins are handed on, while the install is carried through here, from its state and notices to
 * the toast and the refresh. After the wait for the installer, each step depends on the account
 * still being the same and on this run still owning the app's action.
 */
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { currentOwner } from "../../stores/owner-key";
import { dismissToastsByTitle, pushToast, showErrorToast } from "../../ui/toasts";
import { type RefreshHarnesses, refreshHarnesses } from "../apps/harness-refresher";
import { AI_APP_CATALOG } from "../apps/names";
import { type EngineAction, signInActionOf } from "../status/rows";
import { installEngine } from "./install";
import { type LogInOptions, signInToEngine } from "./log-in";
import {
  beginEngineAction,
  checkEngineAgain,
  clearEngineInstall,
  finishEngineInstall,
  setEngineInstallMethod,
  setEngineNotice,
} from "./operations";

/** Does what the button of an AI app says, and tells the person how it went. Ends when all of that is done. */
export async function runEngineAction(
  engine: EngineId,
  action: EngineAction,
  options: LogInOptions = {},
): Promise<void> {
  const { refresh = refreshHarnesses } = options;
  if (action === "checkAgain") return checkEngineAgain(engine, refresh, currentOwner("account"));
  return action === "install" ? install(engine, refresh) : signInToEngine(engine, options);
}

const FAILURES = {
  install: { title: "engines.install.failedTitle", detail: "engines.install.reason" },
  connect: { title: "engines.connect.failedTitle", detail: "engines.connect.reason" },
} as const;

async function install(engine: EngineId, refresh: RefreshHarnesses) {
  // Both are taken before the first await, so they compare with the account and screen on which
  // the install began.
  const isCurrent = currentOwner("account");
  const isWatched = currentOwner("screen");
  const values = { engine: AI_APP_CATALOG[engine].name };
  setEngineNotice(engine, false);
  // The id names this run. Clearing or finishing with it tells whether the run still counts, and
  // if not, the rest is skipped.
  const id = beginEngineAction(engine, "installing");
  const { opened, failed, unconnected, downloadFailed, detail } = await installEngine(engine);
  // With another account, only the run's own state is removed: no notice, toast or refresh
  // follows.
  if (!isCurrent()) {
    clearEngineInstall(engine, id);
    return;
  }
  if (!opened && !failed) {
    // Nothing that went wrong earlier counts any more.
    for (const { title } of Object.values(FAILURES)) dismissToastsByTitle(title, values);
    const look = () => void refresh(true, false, { check: engine });
    if (!finishEngineInstall(engine, id, look)) return;
    setEngineInstallMethod(engine, null);
    await refresh(true, false, engine);
    // Whoever stayed sees it.
    if (isCurrent() && !isWatched())
      pushToast({ tone: "success", title: { key: "engines.install.done", values } });
    return;
  }
  if (!clearEngineInstall(engine, id)) return;
  // An install handed to the browser is remembered as such; a failed one forgets the method.
  setEngineInstallMethod(engine, opened ? "browser" : null);
  if (downloadFailed) setEngineNotice(engine, "downloadFailed");
  if (failed) {
    setEngineNotice(engine, detail === undefined ? "installFailed" : { detail });
    const retry = () => void install(engine, refresh);
    // A failure marked `unconnected` gets the texts about connecting, any other those about
    // installing. A later success dismisses both titles.
    const failure = FAILURES[unconnected ? "connect" : "install"];
    showErrorToast({ key: failure.title, values }, { detail: { key: failure.detail, values }, retry });
  }
  await refresh(true, false, engine);
}

export interface SignInOffer {
  readonly label: Extract<MessageKey, "engines.signedOut.signIn" | "engines.action.checkLogin">;
  readonly start: () => void;
}

/** What a person can do where work lacks an app's sign-in. */
export function signInOffer(engine: EngineId): SignInOffer {
  const action = signInActionOf({ id: engine });
  return {
    label: action === "logIn" ? "engines.signedOut.signIn" : "engines.action.checkLogin",
    // The action is fixed when the offer is made, so label and start belong together even if the
    // status changes later.
    start: () => void runEngineAction(engine, action),
  };
}
