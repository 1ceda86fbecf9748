import type { MacPermissionsRequest } from "@mivo/shared/bridge/computer-use";
import { computerUseRequests } from "@mivo/shared/bridge/requests/computer-use";
import { reportHandledError } from "@mivo/shared/report/handled";
import { askBridge, bridgeOf } from "./bridge";

/** Asks macOS for a permission, or opens where the person gives it; whether that was done. */
export async function changeMacPermissions(request: MacPermissionsRequest): Promise<boolean> {
  try {
    return (await askBridge(bridgeOf(), computerUseRequests.macPermissions, request)) === true;
  } catch (error) {
    reportHandledError(error, { site: "mac-permissions.change" });
    return false;
  }
}
