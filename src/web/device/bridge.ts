import { AppVersionSchema } from "@mivo/shared/bridge/contract";
import type { BridgeFeature, MivoBridge } from "@mivo/shared/bridge/members";
import { reportHandledError } from "@mivo/shared/report/handled";
import { installPowerPage, pagePowerEpoch } from "@mivo/shared/runtime/calling/power-epoch";

declare global {
  interface Window {
    /** Put there by the bridge script before the page's own code runs; absent in a browser. */
    readonly mivo?: MivoBridge;
  }
}

let bridgeSource: MivoBridge | null = null;

/** Makes the whole page use another bridge than the desktop's; null gives the desktop's back. */
export function setBridgeSource(source: MivoBridge | null): void {
  bridgeSource = source;
  pagePowerEpoch();
}

/**
 * The given bridge, or else the one that the page uses; null where there is none. A page outside the desktop may
 * have a bridge that lacks members, so ask for each with `?.`.
 */
export function bridgeOf(source: MivoBridge | null = bridgeSource ?? window.mivo ?? null): MivoBridge | null {
  return source;
}

/** Whether the bridge says that this build cannot do something. What it says nothing about counts as possible. */
export function featureOff(feature: BridgeFeature, source?: MivoBridge | null): boolean {
  return bridgeOf(source)?.features[feature] === false;
}

/** Lets all code that calls the Runtime notice when the computer sleeps. */
export function watchPower(document: Document): void {
  installPowerPage({
    bridge: () => bridgeOf(),
    isHidden: () => document.visibilityState === "hidden",
    onVisibilityChange(listener) {
      document.addEventListener("visibilitychange", listener);
      return () => document.removeEventListener("visibilitychange", listener);
    },
  });
}

/** The application's version, or null where there is no desktop to ask. */
export async function readAppVersion(source?: MivoBridge | null): Promise<string | null> {
  const bridge = bridgeOf(source);
  if (bridge?.features.health !== true) return null;
  try {
    return AppVersionSchema.parse(await bridge.appVersion());
  } catch (error) {
    reportHandledError(error, { site: "mivo.app_version" });
    return null;
  }
}
