import type { HostWindow } from "../host";
import { reportMainError } from "../process/errors";

interface CloseGuard {
  readonly isQuitting: () => boolean;
  /** Whether the person has come through the first run. */
  readonly isFirstRunDone: () => Promise<boolean>;
  readonly quit: () => void;
  /** The window has vanished from the screen while the app goes on. */
  readonly onHide: () => void;
}

/** Closing every window ends nothing: coworkers go on, and the tray brings the window back. */
export const quitWhenAllWindowsClose = (): boolean => false;

/**
 * Closing the window hides it, at once. Somebody who closes it during the first run does not know of the tray yet:
 * then the app quits, unless they have brought the window back by the time that this is known.
 */
export function guardWindowClose(window: HostWindow, guard: CloseGuard): void {
  const { isQuitting, isFirstRunDone, quit, onHide } = guard;
  const hide = createHide(window);
  let timesShown = 0;
  window.on("show", () => {
    timesShown += 1;
  });
  const decide = async () => {
    const before = timesShown;
    hide();
    let isDone = false;
    try {
      isDone = await isFirstRunDone();
    } catch (error) {
      reportMainError(error, { site: "main.shell.first-run" });
    }
    if (isQuitting()) return;
    if (isDone) onHide();
    else if (timesShown === before) quit();
  };
  window.on("close", (event) => {
    if (isQuitting()) return;
    event.preventDefault();
    void decide();
  });
}

/** A full-screen window leaves its screen first, or an empty one would stay behind. */
function createHide(window: HostWindow): () => void {
  let isLeaving = false;
  window.on("leave-full-screen", () => {
    if (!isLeaving) return;
    isLeaving = false;
    window.hide();
  });
  return () => {
    if (isLeaving) return;
    if (!window.isFullScreen()) {
      window.hide();
      return;
    }
    isLeaving = true;
    window.setFullScreen(false);
  };
}
