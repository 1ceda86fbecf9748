import { appRequests } from "@mivo/shared/bridge/requests/app";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf } from "../device/bridge";
import { saveAllDrafts } from "../stores/drafts";

/** Mivo quits only when what stands in the composers is saved, or after a moment. */
export function saveDraftsBeforeQuit(): void {
  const bridge = bridgeOf();
  bridge?.onSaveDrafts?.(async () => {
    try {
      await saveAllDrafts();
      await askBridge(bridge, appRequests.draftsSaved);
    } catch (error) {
      reportHandledError(error, { site: "drafts.quit" });
    }
  });
}
