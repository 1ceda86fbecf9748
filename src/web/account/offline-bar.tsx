import { useI18n } from "../i18n/use-i18n";
import { Icon } from "../ui/icon";
import type { WindowPlatform } from "../ui/platform";
import { useAccount } from "./store";

/** Says that our servers are out of reach; what runs on this computer goes on. */
export function AccountOfflineBar({ platform }: { readonly platform: WindowPlatform }) {
  const { text } = useI18n();
  if (!useAccount().offline) return null;
  return (
    <p
      role="status"
      className={`flex min-h-control shrink-0 items-center justify-center gap-space-8 border-subtle border-b bg-surface px-space-16 text-secondary text-small ${platform === "windows" ? "pr-[calc(var(--spacing-window-controls)+var(--spacing-space-12))]" : ""}`}
    >
      <Icon name="info" size={14} />
      {text("account.offline")}
    </p>
  );
}
