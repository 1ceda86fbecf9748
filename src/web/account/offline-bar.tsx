import type { WindowPlatform } from "../device/platform";
import { useI18n } from "../i18n/use-i18n";
import { useAccount } from "../stores/account";
import { Icon } from "../ui/icon";
import { StatusBar } from "../ui/status-bar";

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
