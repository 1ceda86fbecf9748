import { useI18n } from "../i18n/use-i18n";
import { Icon } from "../ui/icon";
import type { WindowPlatform } from "../ui/platform";
import { StatusBar } from "../ui/status-bar";
import { useAccount } from "./store";

/** Says that our servers are out of reach; what runs on this computer goes on. */
export function AccountOfflineBar({ platform }: { readonly platform: WindowPlatform }) {
  const { text } = useI18n();
  if (!useAccount().offline) return null;
  return (
    <StatusBar besideControls={platform === "windows"}>
      <Icon name="info" size={14} />
      {text("account.offline")}
    </StatusBar>
  );
}
