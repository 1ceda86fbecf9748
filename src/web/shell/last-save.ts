import { appRequests } from "@mivo/shared/bridge/requests/app";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf } from "../device/bridge";
import { storeAllDrafts } from "../stores/kept-drafts";

/** Mivo quits only when what the person wrote is stored, or they give it up. */
export function saveDraftsBeforeQuit(): void {
  const bridge = bridgeOf();
  bridge?.onSaveDrafts?.(async () => {
    try {
      await askBridge(bridge, appRequests.draftsSaved, await storeAllDrafts());
    } catch (error) {
      reportHandledError(error, { site: "drafts.quit" });
    }
  });
}
