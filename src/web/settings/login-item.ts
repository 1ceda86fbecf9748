import { windowRequests } from "@mivo/shared/bridge/requests/window";
import { reportHandledError } from "@mivo/shared/report/handled";
import { useEffect, useRef } from "react";
import { askBridge, bridgeOf, featureOff } from "../device/bridge";
import { useStoreSelector } from "../hooks/use-store";
import { settingsStore, useSettingsLoaded } from "../stores/records";

/** Has the computer start Mivo at login, or not, as the person's settings say on each of their computers. */
export function useLoginItemSync(): void {
  const isKnown = useSettingsLoaded();
  const openAtLogin = useStoreSelector(settingsStore, (settings) => settings?.start_at_login ?? false);
  const sent = useRef<boolean | null>(null);
  useEffect(() => {
    if (!isKnown || openAtLogin === sent.current || featureOff("loginItem")) return;
    sent.current = openAtLogin;
    askBridge(bridgeOf(), windowRequests.setLoginItem, { openAtLogin }).catch((error: unknown) =>
      reportHandledError(error, { site: "shell.login-item" }),
    );
  }, [isKnown, openAtLogin]);
}
