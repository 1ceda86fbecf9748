import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../../hooks/use-store";
import type { ViewsApi } from "./api";
import { type ChatViewsController, createChatViewsController } from "./controller";

/** The one controller of the page's views; null while there is no Runtime that serves them. */
const viewsClientStore = createExternalStore<ChatViewsController | null>(null);

export const getViewsClient = viewsClientStore.getSnapshot;
export const useViewsClient = () => useStore(viewsClientStore);

/** Replaces the controller by one over this API. */
export function setViewsClient(api: ViewsApi | null): void {
  // Nobody waits for it: it still tells the Runtime what is closed.
  void getViewsClient()?.dispose();
  viewsClientStore.set(api && createChatViewsController(api));
}

/** Ends the views before the person is signed out. */
export async function disposeViewsClient(): Promise<void> {
  await getViewsClient()?.dispose();
  setViewsClient(null);
}

/** Whether this page can show the pages that coworkers write. */
export const viewsAvailable = (): boolean =>
  getViewsClient() !== null &&
  "credentialless" in HTMLIFrameElement.prototype &&
  "moveBefore" in Element.prototype;
