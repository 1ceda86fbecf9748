import type { EngineId } from "@mivo/shared/records/product-fields";
import type { SignInEnd } from "@mivo/shared/report/breadcrumbs";
import type { MessageKey } from "../../i18n/catalogs/en/index";
import { currentRuntime } from "../../stores/current-runtime";
import { currentOwner, whenOwnerChanges } from "../../stores/owner-key";
import { dismissToastsByTitle, showErrorToast } from "../../ui/toasts";
import { type RefreshHarnesses, refreshHarnesses } from "../apps/harness-refresher";
import { saveEngineSignInTime } from "../apps/missed-sign-ins";
import { AI_APP_CATALOG } from "../apps/names";
import type { EngineAction } from "../status/rows";
import { installEngine } from "./install";
import { askForOpenCodeKey } from "./opencode-sign-in";
import {
  beginEngineAction,
  checkEngineAgain,
  clearEngineInstall,
  engineAction,
  expireEngineLogin,
  finishEngineInstall,
  setEngineInstallMethod,
  setEngineNotice,
} from "./operations";
import { engineCheckFailed, requestEngine } from "./requests";
import { runEngineSignIn } from "./sign-in";
import { toastEngineSignedIn, toastEngineSignInFailed } from "./sign-in-ends";
import { openEngineSignIn } from "./sign-in-focus";

interface EngineActionOptions {
  readonly refresh?: RefreshHarnesses;
  /** Whether anybody still wants to know; by default, while the same person is signed in. */
  readonly isCurrent?: () => boolean;
  readonly onSignedIn?: () => void;
  /** Digests of the codes pasted for Antigravity so far. */
  readonly codeHashes?: Set<string>;
  /**
   * The sign-in is a step on the way of the app into the person's account: every app then shows that it waits, and
   * whoever takes the next step says that it worked.
   */
  readonly forAccount?: boolean;
}

interface Run extends Required<Pick<EngineActionOptions, "refresh" | "isCurrent">> {
  readonly engine: EngineId;
  readonly options: EngineActionOptions;
  readonly again: () => void;
}

/** Does what the button of an AI app says, and tells the person how it went. Ends when all of that is done. */
export async function runEngineAction(
  engine: EngineId,
  action: EngineAction,
  options: EngineActionOptions = {},
): Promise<void> {
  const { refresh = refreshHarnesses, isCurrent = currentOwner("account") } = options;
  if (!isCurrent()) return;
  if (action === "checkAgain") return checkEngineAgain(engine, refresh, isCurrent);
  setEngineNotice(engine, false);
  const again = () => void runEngineAction(engine, action, options);
  const run = { engine, refresh, isCurrent, options, again };
  return action === "install" ? install(run) : logIn(run);
}

const FAILURES = {
  install: { title: "engines.install.failedTitle", detail: "engines.install.reason" },
  logIn: { title: "engines.action.failedTitle", detail: "engines.action.failed" },
} as const satisfies Readonly<Record<string, Readonly<Record<"title" | "detail", MessageKey>>>>;

function showFailure({ engine, again }: Run, kind: keyof typeof FAILURES) {
  const { title, detail } = FAILURES[kind];
  const values = { engine: AI_APP_CATALOG[engine].name };
  showErrorToast({ key: title, values }, { detail: { key: detail, values }, retry: again });
}

/** Nothing that went wrong earlier counts any more. */
function dismissFailures(engine: EngineId) {
  const values = { engine: AI_APP_CATALOG[engine].name };
  for (const { title } of Object.values(FAILURES)) dismissToastsByTitle(title, values);
}

async function install(run: Run) {
  const { engine, refresh, isCurrent } = run;
  const id = beginEngineAction(engine, "installing");
  const { opened, failed, downloadFailed, detail } = await installEngine(engine);
  if (!isCurrent()) {
    clearEngineInstall(engine, id);
    return;
  }
  if (!opened && !failed) {
    dismissFailures(engine);
    const look = () => void refresh(true, false, { check: engine });
    if (!finishEngineInstall(engine, id, look)) return;
    setEngineInstallMethod(engine, null);
    await refresh(true, false, engine);
    return;
  }
  if (!clearEngineInstall(engine, id)) return;
  setEngineInstallMethod(engine, opened ? "browser" : null);
  if (downloadFailed) setEngineNotice(engine, "downloadFailed");
  if (failed) {
    setEngineNotice(engine, detail === undefined ? "installFailed" : { detail });
    showFailure(run, "install");
  }
  await refresh(true, false, engine);
}

/** Apps whose command says what the person has to do, so that somebody has to be able to end it. */
const SHOWS_STEPS: ReadonlySet<EngineId> = new Set<EngineId>(["antigravity", "claude", "copilot"]);

async function signIn({ engine, isCurrent, options: { codeHashes, forAccount } }: Run) {
  if (engine === "opencode") return askForOpenCodeKey();
  const controller = new AbortController();
  const unwatch = whenOwnerChanges(isCurrent, () => controller.abort("owner_changed" satisfies SignInEnd));
  const isCancellable = SHOWS_STEPS.has(engine) || (forAccount && engine !== "cursor");
  const outcome = await runEngineSignIn(engine, {
    controller,
    codeHashes,
    ...(isCancellable && { operationId: crypto.randomUUID() }),
    ...(forAccount && { client: currentRuntime() ?? undefined }),
  });
  unwatch();
  return outcome;
}

/** OpenCode only knows of sign-ins of its own, not of the keys that Mivo gives it. */
const saysSignedIn = async (engine: EngineId): Promise<boolean> =>
  engine === "opencode" || !engineCheckFailed("status", await requestEngine("status", engine));

async function logIn(run: Run) {
  const { engine, refresh, isCurrent, options, again } = run;
  const id = beginEngineAction(engine, "loggingIn");
  const outcome = await signIn(run);
  const isSignedIn = outcome.kind === "signedIn" && (await saysSignedIn(engine));
  if (!isCurrent()) {
    clearEngineInstall(engine, id);
    return;
  }
  if (outcome.kind === "signedIn" && isSignedIn) {
    // The app counts as busy until the Runtime knows that it is signed in. Somebody who had the browser opened again may
    // have signed in on the first page.
    const current = engineAction(engine);
    if (current?.state !== "loggingIn") return;
    expireEngineLogin(engine, current.id);
    dismissFailures(engine);
    if (outcome.shown && !options.forAccount) toastEngineSignedIn(engine);
    await saveEngineSignInTime(engine);
    if (isCurrent()) await refresh(true, false, engine);
    clearEngineInstall(engine, current.id);
    if (isCurrent()) options.onSignedIn?.();
    return;
  }
  if (!clearEngineInstall(engine, id)) return;
  if (outcome.kind === "restart") return again();
  if (outcome.kind === "cancelled" && outcome.end === "reconnected")
    toastEngineSignInFailed(engine, () => openEngineSignIn(engine, outcome.end), outcome.end);
  if (outcome.kind !== "cancelled") {
    const end = outcome.kind === "failed" ? outcome.end : undefined;
    if (end !== "expired") setEngineNotice(engine, true);
    if (outcome.shown || end === "expired") toastEngineSignInFailed(engine, again, end);
    else showFailure(run, "logIn");
  }
  await refresh(true, false, engine);
}
