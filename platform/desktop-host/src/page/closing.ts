/** How long a page may take from the wish for another document until it is asked: so long on a very busy computer. */
const LEAVING_MS = 10_000;

/**
 * Chromium closes a window without asking the application, unless its page objects: then it asks, and the host keeps
 * the window until the application has decided. Here the page objects to all but going on to another document, and tells
 * the host first: the application's own page may object too, and to other documents as well.
 */
export function objectToClosing(onClosing: () => void): { readonly expectLeaving: () => void } {
  let leavesBefore = 0;
  const expectLeaving = () => {
    leavesBefore = Date.now() + LEAVING_MS;
  };

  addEventListener("beforeunload", (event) => {
    const isLeaving = Date.now() < leavesBefore;
    // Should the page stay after all, the next to come may be the end of the window.
    leavesBefore = 0;
    if (isLeaving) return;
    onClosing();
    event.preventDefault();
  });
  navigation.addEventListener("navigate", ({ destination, downloadRequest }) => {
    if (!destination.sameDocument && downloadRequest === null) expectLeaving();
  });
  return { expectLeaving };
}
