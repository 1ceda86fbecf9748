import { readlink, stat } from "node:fs/promises";
import { currentLocale } from "../app/locale";
import { mainMessage } from "../app/messages";
import type { HostApp, HostDialogs, HostWindow } from "../host";
import { isMissingFileError, reportMainError } from "../process/errors";
import { relaunchWithoutLoginFlag } from "../window/login-item";

const PACKAGE_RESTART_POLL_MS = 15_000;

interface PackageRestartOptions {
  readonly platform: NodeJS.Platform;
  readonly app: Pick<HostApp, "on" | "packaged" | "argv" | "relaunch" | "quit">;
  readonly window: HostWindow;
  readonly dialogs: Pick<HostDialogs, "showMessage">;
  /** The link to the file that this process runs. */
  readonly runningProgram?: string;
  readonly pollMs?: number;
}

/** Offers a restart once the system's package manager has put another version in the place of the running one. */
export async function watchPackageRestart(options: PackageRestartOptions): Promise<void> {
  const { platform, app, window, runningProgram = "/proc/self/exe" } = options;
  if (platform !== "linux" || !app.packaged) return;
  let installed: string;
  try {
    installed = await readlink(runningProgram);
  } catch (error) {
    reportMainError(error, { site: "main.package-restart.path" });
    return;
  }

  const ending = new AbortController();
  const hasEnded = () => ending.signal.aborted;
  const offerRestart = async () => {
    if (!(await isReplaced(runningProgram, installed)) || hasEnded()) return;
    const wantsRestart = await askForRestart(options, ending.signal);
    if (hasEnded() || (wantsRestart && !relaunch(app))) return;
    ending.abort();
    if (wantsRestart) app.quit();
  };
  let isChecking = false;
  const check = async () => {
    if (isChecking || hasEnded()) return;
    isChecking = true;
    await offerRestart().catch((error) => reportMainError(error, { site: "main.package-restart" }));
    isChecking = false;
  };

  const timer = setInterval(() => void check(), options.pollMs ?? PACKAGE_RESTART_POLL_MS).unref();
  const stopFocus = window.on("focus", () => void check());
  ending.signal.addEventListener("abort", () => {
    clearInterval(timer);
    stopFocus();
  });
  app.on("before-quit", () => ending.abort());
}

async function isReplaced(runningProgram: string, installed: string): Promise<boolean> {
  try {
    const [running, file] = await Promise.all([stat(runningProgram), stat(installed)]);
    return file.isFile() && (file.dev !== running.dev || file.ino !== running.ino);
  } catch (error) {
    // Between the old version and the new one there is none.
    if (!isMissingFileError(error)) reportMainError(error, { site: "main.package-restart.probe" });
    return false;
  }
}

async function askForRestart(
  { window, dialogs }: PackageRestartOptions,
  signal: AbortSignal,
): Promise<boolean> {
  const text = (key: Parameters<typeof mainMessage>[0]) => mainMessage(key, {}, currentLocale());
  const { button } = await dialogs.showMessage(window.isVisible() ? window : null, {
    type: "info",
    message: text("buildStale.title"),
    detail: text("buildStale.packageDetail"),
    buttons: [text("chat.computerUseRestart.restart"), text("chat.computerUseRestart.later")],
    defaultButton: 0,
    cancelButton: 1,
    noLinks: true,
    signal,
  });
  return button === 0;
}

/** False when the host refuses. */
function relaunch(app: PackageRestartOptions["app"]): boolean {
  try {
    relaunchWithoutLoginFlag(app);
    return true;
  } catch (error) {
    reportMainError(error, { site: "main.package-restart" });
    return false;
  }
}
