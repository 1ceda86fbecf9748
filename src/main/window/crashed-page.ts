import { currentLocale } from "../app/locale";
import { mainMessage } from "../app/messages";
import type { HostDialogs, HostWindow } from "../host";

/** Two crashes within that time have one cause: the person hears of it. */
const AGAIN_WITHIN_MS = 60_000;

/**
 * Brings back a page whose process has ended. When that happens again at once the person is told, and a page that
 * crashes even then waits for their answer, so that it does not start and crash for ever.
 */
export function reviveCrashedPage(
  window: HostWindow,
  dialogs: Pick<HostDialogs, "showMessage">,
  now: () => number = Date.now,
): void {
  const { page } = window;
  let crashedAt = Number.NEGATIVE_INFINITY;
  let unanswered: AbortController | null = null;

  /** Completes with whether the person has answered: an earlier message may lie behind the window, so a new one takes its place. */
  const tell = async (): Promise<boolean> => {
    const text = (key: Parameters<typeof mainMessage>[0]) => mainMessage(key, {}, currentLocale());
    const earlier = unanswered;
    const message = new AbortController();
    unanswered = message;
    earlier?.abort();
    await dialogs.showMessage(window.isVisible() ? window : null, {
      type: "warning",
      message: text("pageCrash.title"),
      detail: text("pageCrash.body"),
      buttons: [text("common.continue")],
      signal: message.signal,
    });
    if (unanswered !== message) return false;
    unanswered = null;
    return true;
  };

  page.on("process-gone", async () => {
    const isAgain = now() - crashedAt < AGAIN_WITHIN_MS;
    crashedAt = now();
    const waits = isAgain && unanswered !== null;
    const answer = isAgain ? tell() : null;
    if (waits && !(await answer)) return;
    if (!page.isDestroyed()) page.reload();
  });
}
