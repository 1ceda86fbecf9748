/** How long a page may take from the wish for another document to its end. */
const LEAVING_MS = 1000;

const RELOAD_KEYS = /^(?:F5|r)$/i;

/**
 * Chromium closes a window without asking the application, unless its page objects: then it asks, and the host keeps
 * the window until the application has decided. Here the page objects to all but going on to another document, and tells
 * the host first: the application's own page may object too, and to other documents as well.
 */
export function objectToClosing(onClosing: () => void): { readonly expectLeaving: () => void } {
  let isLeaving = false;
  const expectLeaving = () => {
    isLeaving = true;
    setTimeout(() => {
      isLeaving = false;
    }, LEAVING_MS);
  };

  addEventListener("beforeunload", (event) => {
    if (isLeaving) return;
    onClosing();
    event.preventDefault();
  });
  navigation.addEventListener("navigate", ({ destination }) => {
    if (!destination.sameDocument) expectLeaving();
  });
  addEventListener(
    "keydown",
    ({ key, ctrlKey, metaKey }) => {
      if (RELOAD_KEYS.test(key) && (key === "F5" || ctrlKey || metaKey)) expectLeaving();
    },
    true,
  );
  return { expectLeaving };
}
