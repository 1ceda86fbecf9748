/*
 * Shows an explanation in a window and lets all callers share that one showing. `explain` gives
 * true once it is confirmed, and false without a window or when 120 seconds pass. The limit ends
 * only the waiting, so a later confirmation still counts.
 */
import type { HostWindow } from "../host";
import { reportMainError } from "../process/errors";

export const EXPLANATION_LIMIT_MS = 120_000;

interface ExplanationOptions {
  readonly window: () => HostWindow | undefined;
  readonly show: (window: HostWindow) => Promise<unknown>;
  /** The person read on after nobody waited for them any more. */
  readonly continued: () => Promise<void>;
}

/** Tells the person once what a coworker can do with the computer. */
export function createExplanation({ window, show, continued }: ExplanationOptions) {
  let isConfirmed = false;
  // Kept after a no from the time limit, so that it is not shown again; cleared when showing
  // fails.
  let answer: Promise<boolean> | undefined;
  let stop = () => {};

  const open = (over: HostWindow): Promise<boolean> =>
    new Promise((resolve, reject) => {
      let isLate = false;
      const timer = setTimeout(() => {
        isLate = true;
        resolve(false);
      }, EXPLANATION_LIMIT_MS);
      stop = () => {
        clearTimeout(timer);
        resolve(false);
      };
      show(over).then(
        () => {
          clearTimeout(timer);
          isConfirmed = true;
          resolve(true);
          // After the limit `resolve` has no effect any more, so `continued` passes on the news.
          if (isLate) continued().catch((error) => reportMainError(error, { site: "main.cua-explanation" }));
        },
        (error: unknown) => {
          clearTimeout(timer);
          answer = undefined;
          reject(error instanceof Error ? error : new Error("Computer-use explanation failed"));
        },
      );
    });

  return {
    async explain(): Promise<boolean> {
      if (isConfirmed) return true;
      const over = window();
      if (!answer && over) answer = open(over);
      return answer ?? false;
    },
    // Looks `stop` up when called, since `open` replaces it.
    stop: () => stop(),
  };
}
