import { useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { useAccount } from "../stores/account";
import { IconButton } from "../ui/button";
import { Icon } from "../ui/icon";
import { PageSign } from "../ui/page-signs";

/** Says that our servers are out of reach; what runs on this computer goes on. */
export const AccountOfflineBar = () => useAccount().offline && <OfflineSign />;

/** An outage may last, and something of the page may lie below: so the person can put the sign away. */
function OfflineSign() {
  const { text } = useI18n();
  const [isShown, setIsShown] = useState(true);
  if (!isShown) return null;
  return (
    <PageSign withButton>
      <Icon name="info" size={14} />
      {text("account.offline")}
      <IconButton
        icon="x"
        label={text("common.dismiss")}
        track="common.dismiss"
        onClick={() => setIsShown(false)}
      />
    </PageSign>
  );
}
