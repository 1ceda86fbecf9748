import { type PageTransition, PageTransitionSchema } from "@mivo/shared/report/contract";
import { reportHandledError } from "@mivo/shared/report/handled";
import { flushSync } from "react-dom";
import { prefersReducedMotion } from "../device/motion";

/** Whether a dialog or a popover is open; what stands above every screen, like the window's buttons, does not count. */
export const hasOpenModal = (document: Document): boolean =>
  document.querySelector(":is(:modal, :popover-open:not([data-top-layer]))") !== null;

/**
 * Changes the screen with the browser's animation, or at once where nobody would see it or it would draw over an
 * open dialog or popover.
 */
export function runPageTransition(update: () => void): void {
  if (prefersReducedMotion() || document.hidden || !document.startViewTransition || hasOpenModal(document)) {
    update();
    return;
  }
  const transition = document.startViewTransition(() => {
    flushSync(update);
    skipUnderModal();
  });
  const skipUnderModal = () => {
    if (hasOpenModal(document)) transition.skipTransition();
  };
  const stopWatching = onModalOpening(skipUnderModal);
  void stepFailures(transition).then((failures) => {
    stopWatching();
    reportFailures(failures);
  });
}

/** Calls the listener when a dialog or a popover may have opened. */
function onModalOpening(listener: () => void): () => void {
  // The event comes just before the opening.
  const onToggle = () => queueMicrotask(listener);
  document.addEventListener("beforetoggle", onToggle, true);
  const observer = new MutationObserver(listener);
  observer.observe(document.documentElement, { subtree: true, attributeFilter: ["open"] });
  return () => {
    document.removeEventListener("beforetoggle", onToggle, true);
    observer.disconnect();
  };
}

interface StepFailure {
  readonly error: unknown;
  readonly details: PageTransition;
}

/** Waits until the transition is over. */
async function stepFailures(transition: ViewTransition): Promise<readonly StepFailure[]> {
  const steps = (["updateCallbackDone", "ready", "finished"] as const).map(async (step) => {
    try {
      await transition[step];
      return [];
    } catch (error) {
      return [{ error, details: transitionDetails(step, error) }];
    }
  });
  return (await Promise.all(steps)).flat();
}

function transitionDetails(promise: PageTransition["promise"], error: unknown): PageTransition {
  const { error_name, message, visibility_state } = PageTransitionSchema.shape;
  const told = error instanceof Error || error instanceof DOMException ? error : undefined;
  return {
    promise,
    error_name: error_name.catch("unknown").parse(told?.name),
    message: message.catch("unclassified").parse(told?.message),
    visibility_state: visibility_state.catch("unknown").parse(document.visibilityState),
    offline_view: document.querySelector('[data-mascot="offlineTangle"]') !== null,
  };
}

function reportFailures(failures: readonly StepFailure[]) {
  // A failed update makes the later steps fail with it.
  const failedUpdate = failures.find(({ details }) => details.promise === "updateCallbackDone");
  const faults = failedUpdate ? [failedUpdate] : failures.filter((failure) => !isExpected(failure));
  for (const { error, details } of faults)
    reportHandledError(error, { site: "shell.page-transition", pageTransition: details });
}

/** The browser gives up an animation for a newer one, and while the page is hidden. */
const isExpected = ({ error, details }: StepFailure): boolean =>
  error instanceof DOMException &&
  (error.name === "AbortError" ||
    (error.name === "InvalidStateError" && details.visibility_state === "hidden"));
