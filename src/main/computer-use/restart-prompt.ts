/*
 * Asks in a dialog whether the application may restart, and restarts it on consent. The question
 * needs macOS and a visible window from the caller.
 */
import type { HostApp, HostDialogs, HostWindow } from "../host";
import { relaunchWithoutLoginFlag } from "../window/login-item";
import type { ComputerUseTexts } from "./texts";

/** Starts Mivo anew at once. */
export function restartApp(app: Pick<HostApp, "packaged" | "argv" | "relaunch" | "exit">): void {
  // The new start has to be arranged before the exit, as nothing after app.exit would run
  // reliably.
  relaunchWithoutLoginFlag(app);
  app.exit(0);
}

interface RestartPrompt {
  readonly platform: NodeJS.Platform;
  readonly window: () => HostWindow | undefined;
  readonly dialogs: Pick<HostDialogs, "showMessage">;
  readonly text: ComputerUseTexts;
  readonly restart: () => void;
}

/** Offers the restart that macOS wants before it gives a permission; false where nobody could be asked. */
export async function askRestart(prompt: RestartPrompt): Promise<boolean> {
  const { platform, dialogs, text, restart } = prompt;
  const window = prompt.window();
  if (platform !== "darwin" || !window) return false;
  const { button } = await dialogs.showMessage(window, {
    type: "info",
    message: text("chat.computerUseRestart.title"),
    detail: text("chat.computerUseRestart.body"),
    buttons: [text("chat.computerUseRestart.restart"), text("chat.computerUseRestart.later")],
    defaultButton: 0,
    cancelButton: 1,
    noLinks: true,
  });
  // Choosing later, or closing the dialog, gives 1 and also returns true: the result says that the
  // question was put, not how it was answered.
  if (button === 0) restart();
  return true;
}
