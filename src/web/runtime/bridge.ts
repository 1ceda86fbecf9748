import { AppVersionSchema } from "@mivo/shared/bridge/contract";
import type { MivoBridge } from "@mivo/shared/bridge/members";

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
export async function readAppVersion(bridge = bridgeOf()): Promise<string | null> {
  const version = AppVersionSchema.safeParse(await bridge?.appVersion().catch(() => null));
  return version.success ? version.data : null;
}
