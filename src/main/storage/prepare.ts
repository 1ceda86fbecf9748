import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Locale } from "@mivo/shared/i18n/locales";
import type { MessageArguments } from "@mivo/shared/i18n/message-format";
import { StorePlanSchema } from "@mivo/shared/store-schema/plan";
import { currentLocale } from "../app/locale";
import { type MainMessageKey, mainMessage } from "../app/messages";
import type { BuildInfo } from "../app/release-channel";
import type { HostApp, HostDialogs } from "../host";
import { reportMainError } from "../process/errors";
import { runPatiently } from "../process/patient-run";
import type { ProcessRunner } from "../process/runner";
import { isPidInUse, isRecordedRunning, ownIdentity } from "../process/start-time";
import { DaemonRecordSchema } from "../runtime/daemon-record";
import type { DesktopLocation } from "../runtime/environment";
import { storeMode } from "../runtime/head-start";
import { locateMivo, type RuntimeLocator } from "../runtime/locate";
import { runtimeDirectory } from "../runtime/paths";
import { readToolFailures, type ToolFailure } from "../runtime/tool-lines";
import { readTextOrNull } from "./shared-file";
import { guardsBetaStartup, startStartupRecords } from "./startup-records";
import { acquireTransferLock } from "./transfer-lock";

const STOP_CHECKS = 100;
const STOP_CHECK_MS = 100;

interface DesktopStorageOptions {
  readonly app: Pick<HostApp, "on" | "quit" | "exit" | "whenReady" | "preferredLanguages">;
  readonly dialogs: Pick<HostDialogs, "showMessage">;
  readonly build: BuildInfo;
  readonly location: DesktopLocation;
  readonly locator: RuntimeLocator & { readonly version: string };
  /** Runs the Runtime's tool. */
  readonly run: ProcessRunner;
  /** Whether this is the one instance that may run. */
  readonly primary: boolean;
  readonly isQuitting: () => boolean;
  /** When this process began. */
  readonly startedAt: number;
}

/** Makes the user-data folder ready for this build. False when the app must not go on; never fails. */
export async function startDesktopStorage(options: DesktopStorageOptions): Promise<boolean> {
  const { app, build, location, primary, isQuitting, startedAt } = options;
  if (!primary || isQuitting()) return false;
  try {
    const records = startStartupRecords({
      build,
      userData: location.userData,
      startedAt,
      identity: ownIdentity(),
      quit: app.quit,
      onQuit: (step) => void app.on("will-quit", step),
    });
    records.complete.catch((error) => reportMainError(error, { site: "main.startup-records" }));
    if (guardsBetaStartup(build) && !(await records.ready)) return false;
    return !isQuitting() && (await prepareDesktopStore(options));
  } catch (error) {
    reportMainError(error, { site: "main.store-startup" });
    return false;
  }
}

/** Ends the process when the store cannot be used, or when the person wants to keep it as it is. */
export async function prepareDesktopStore(
  options: Pick<DesktopStorageOptions, "app" | "dialogs" | "location" | "locator" | "run">,
): Promise<boolean> {
  const { app, dialogs, location, locator, run } = options;
  const ask = async (question: StoreQuestion, values: MessageArguments = {}) => {
    await app.whenReady();
    return askAboutStore(question, values, dialogs, storeDialogLocale(app.preferredLanguages()));
  };
  try {
    const isReady = await prepareStoreGeneration({
      preserveDevServices: !location.packaged,
      command: locateMivo(locator),
      run,
      confirmReset: ask,
    });
    if (!isReady) app.exit(0);
    return isReady;
  } catch (error) {
    process.stderr.write(`Mivo could not initialize app storage: ${error}\n`);
    const obstacle = error instanceof StoreCommandError ? error.obstacle : "unknown";
    if (await ask(obstacle, { folder: location.userData })) return prepareDesktopStore(options);
    app.exit(1);
    throw error;
  }
}

/** What the person may lose, and has to agree to. */
type ResetKind = "reset" | "recover" | "replace";
/** What keeps Mivo from its store; the person may remove it and try again. */
type StoreObstacle = "newer" | "notWritable" | "diskFull" | "unknown";
type StoreQuestion = ResetKind | StoreObstacle;

/** The page, which knows the person's language, does not run yet. */
function storeDialogLocale([preferred = ""]: readonly string[]): Locale {
  switch (preferred.split(/[-_]/)[0]?.toLowerCase()) {
    case "pt":
      return "pt-BR";
    case "nb":
      return "nb-NO";
    default:
      return currentLocale();
  }
}

const isResetKind = (question: StoreQuestion): question is ResetKind =>
  question === "reset" || question === "recover" || question === "replace";

/** Whether to go on. */
async function askAboutStore(
  question: StoreQuestion,
  values: MessageArguments,
  dialogs: Pick<HostDialogs, "showMessage">,
  locale: Locale,
): Promise<boolean> {
  const isReset = isResetKind(question);
  const text = (key: MainMessageKey) => mainMessage(key, values, locale);
  const { button } = await dialogs.showMessage(null, {
    type: isReset ? "warning" : "error",
    title: text(isReset ? `desktopOnly.store.${question}Title` : "desktopOnly.store.obstacleTitle"),
    message: text(`desktopOnly.store.${question}Message`),
    buttons: isReset
      ? [text("common.cancel"), text("common.continue")]
      : [text("macMenu.quit"), text("desktopOnly.store.tryAgain")],
    defaultButton: isReset ? 0 : 1,
    cancelButton: 0,
  });
  return button === 1;
}

interface StoreGenerationOptions {
  /** A run from the sources keeps the settings that name its services. */
  readonly preserveDevServices: boolean;
  /** The Runtime's command-line tool. */
  readonly command: string;
  readonly run: ProcessRunner;
  /** Whether the person agrees to lose what the store holds. */
  readonly confirmReset: (kind: ResetKind) => Promise<boolean>;
}

/** Brings the Runtime's store into a state that this build can use; false when the person refused. */
export async function prepareStoreGeneration(options: StoreGenerationOptions): Promise<boolean> {
  const { preserveDevServices, command, run, confirmReset } = options;
  const mode = storeMode(!preserveDevServices);
  const readPlan = async () =>
    StorePlanSchema.parse(JSON.parse(await runStoreCommand(command, run, ["__store-plan", mode], true)));

  const { root, action } = await readPlan();
  if (action === "ready") return true;
  const lock = await acquireTransferLock(root, root, ownIdentity());
  try {
    // Another process may have seen to it before we had the lock.
    for (let plan = await readPlan(); plan.action !== "ready"; plan = await readPlan()) {
      if (plan.action === "confirm_reset" && !(await confirmReset("reset"))) return false;
      if (plan.action === "confirm_recover" && !(await confirmReset(plan.damaged ? "replace" : "recover")))
        return false;
      await stopAppRuntimeForReset(root, command, run);
      await lock.verify();
      await runStoreCommand(command, run, ["__store-reset", lock.nonce, plan.action, mode], false);
    }
    return true;
  } finally {
    await lock.release();
  }
}

/** Stops the Runtime that has the store open, once it is certain that it is the app's own. */
export async function stopAppRuntimeForReset(
  root: string,
  command: string,
  run: ProcessRunner,
): Promise<void> {
  const file = join(runtimeDirectory({ userData: root }), "run/daemon.json");
  const text = await readTextOrNull(file);
  if (text === null) return;
  const recorded = DaemonRecordSchema.parse(JSON.parse(text));
  if (!(await isRecordedRunning(recorded))) return;

  const status = DaemonRecordSchema.partial().parse(
    JSON.parse(await runStoreCommand(command, run, ["daemon", "status", "--json"], true)),
  );
  if (status.pid !== recorded.pid || status.started_at !== recorded.started_at)
    throw new Error("Cannot verify ownership of the app Runtime");
  if ((await readTextOrNull(file)) !== text) throw new Error("App Runtime ownership changed before reset");

  await runStoreCommand(command, run, ["daemon", "stop"], true);
  for (let check = 0; check < STOP_CHECKS; check++) {
    if (!isPidInUse(recorded.pid)) return;
    await sleep(STOP_CHECK_MS);
  }
  throw new Error("App Runtime did not exit before store reset");
}

/** A command of the Runtime's tool that did not succeed, with what the person can do something about. */
class StoreCommandError extends Error {
  readonly obstacle: StoreObstacle;

  constructor(detail: string, stderr: string) {
    super(`App store preparation command failed (${detail})`);
    const [failure] = readToolFailures(stderr, "main.store-startup");
    this.obstacle = failure ? obstacleOf(failure) : "unknown";
  }
}

function obstacleOf(failure: ToolFailure): StoreObstacle {
  switch (failure.code) {
    case "store_newer":
      return "newer";
    case "folder_not_writable":
      return "notWritable";
    case "out_of_resources":
      return failure.resource === "disk" ? "diskFull" : "unknown";
    case "credential_store_denied":
      return "unknown";
  }
}

/** Runs one command of the Runtime's tool and gives what it printed. */
export async function runStoreCommand(
  command: string,
  run: ProcessRunner,
  args: readonly string[],
  isLimited: boolean,
): Promise<string> {
  const result = isLimited
    ? await runPatiently(run, command, args)
    : await run(command, args, { outlivesApp: true });
  if (result.status === "exited" && result.code === 0) return result.stdout;
  if (result.status === "exited") throw new StoreCommandError(`exit ${result.code}`, result.stderr);
  throw new StoreCommandError(result.status, "");
}
