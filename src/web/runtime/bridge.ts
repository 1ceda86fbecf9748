import { AppVersionSchema } from "@mivo/shared/bridge/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { reportHandledError } from "@mivo/shared/report/handled";

declare global {
  interface Window {
    /** Put there by the bridge script before the page's own code runs; absent in a browser. */
    readonly mivo?: MivoBridge;
  }
}

export function bridgeOf(): MivoBridge | null {
  return window.mivo ?? null;
}

/** The application's version, or null where there is no desktop to ask. */
export async function readAppVersion(): Promise<string | null> {
  const bridge = bridgeOf();
  if (bridge?.features.health !== true) return null;
  try {
    return AppVersionSchema.parse(await bridge.appVersion());
  } catch (error) {
    reportHandledError(error, { site: "mivo.app_version" });
    return null;
  }
}
