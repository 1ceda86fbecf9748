import { isWindowsPlatform } from "../device/platform";
import { createSwipeBackHandler } from "./swipe-back";

/** The mouse's own "back" button. */
const BACK_BUTTON = 3;

/**
 * Goes back by mouse button, shortcut and, on macOS, trackpad, as a desktop application does. Where a dialog is open,
 * that is what the person goes back from: `closeDialog` says whether it was.
 */
export function installBackNavigation(isMac: boolean, closeDialog: () => boolean): () => void {
  const installed = new AbortController();
  const { signal } = installed;
  // A view embedded in the page can add steps of its own to the history, in which `history.back()` would get stuck.
  const goBack = () => {
    if (closeDialog()) return;
    const { currentEntry } = window.navigation;
    // A dialog with an address of its own leaves the one below it there twice.
    const before = window.navigation
      .entries()
      .findLast(({ index, url }) => currentEntry && index < currentEntry.index && url !== currentEntry.url);
    if (before) window.navigation.traverseTo(before.key).committed?.catch(() => {});
  };

  // On Windows the button comes as a command of the window.
  if (!isWindowsPlatform()) {
    const onMouse = createBackButtonHandler(goBack);
    for (const type of ["mousedown", "mouseup", "auxclick"] as const)
      window.addEventListener(type, onMouse, { signal });
  }
  window.addEventListener(
    "keydown",
    (event) => {
      if (!isBackShortcut(event, isMac)) return;
      event.preventDefault();
      goBack();
    },
    { signal },
  );
  if (isMac) window.addEventListener("wheel", createSwipeBackHandler(goBack), { signal, passive: true });
  return () => installed.abort();
}

/** One press may come as a mouse-up, as a click or as both; it goes back once. */
function createBackButtonHandler(goBack: () => void): (event: MouseEvent) => void {
  let wentBackAtMouseUp = false;
  return (event) => {
    if (event.button !== BACK_BUTTON) return;
    if (event.type === "mousedown") {
      wentBackAtMouseUp = false;
      return;
    }
    event.preventDefault();
    const isSamePress = event.type === "auxclick" && wentBackAtMouseUp;
    wentBackAtMouseUp = event.type === "mouseup";
    if (!isSamePress) goBack();
  };
}

function isBackShortcut(event: KeyboardEvent, isMac: boolean): boolean {
  const { key, metaKey, altKey } = event;
  if (event.defaultPrevented || event.repeat || event.ctrlKey || event.shiftKey) return false;
  return isMac ? metaKey && !altKey && key === "[" : altKey && !metaKey && key === "ArrowLeft";
}
