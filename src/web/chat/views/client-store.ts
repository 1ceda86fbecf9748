import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../../hooks/use-store";
import type { ChatViewsController } from "./controller";

/** The one controller of the page's views; null while there is no Runtime that serves them. */
const viewsClientStore = createExternalStore<ChatViewsController | null>(null);

export const getViewsClient = viewsClientStore.getSnapshot;
export const useViewsClient = () => useStore(viewsClientStore);

/** Ends all views, and then lets the next controller begin. Completes once the Runtime knows what was closed. */
export function disposeViewsClient(next: ChatViewsController | null = null): Promise<void> {
  const closing = getViewsClient()?.dispose();
  if (next !== getViewsClient()) viewsClientStore.set(next);
  return closing ?? Promise.resolve();
}

/** Whether this page can show the pages that coworkers write. */
export const viewsAvailable = (): boolean =>
  getViewsClient() !== null &&
  "credentialless" in HTMLIFrameElement.prototype &&
  "moveBefore" in Element.prototype;
