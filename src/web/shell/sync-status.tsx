import { useEffect, useState } from "react";
import { bridgeOf } from "../device/bridge";
import { useStore } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { syncNoticeStore } from "../sync/sync-notice";
import { BaseButton, LINK_BUTTON_CLASSES } from "../ui/button";
import { Icon } from "../ui/icon";
import { useReadOnly } from "../ui/read-only";

const REDRAW_MS = 60_000;

/** The time of the last drawing, which comes again every minute while `isCounting`. */
function useNow(isCounting: boolean): Date {
  const [now, setNow] = useState(() => new Date());
  useEffect(() => {
    if (!isCounting) return;
    setNow(new Date());
    const timer = setInterval(() => setNow(new Date()), REDRAW_MS);
    return () => clearInterval(timer);
  }, [isCounting]);
  return now;
}

/** In a browser that keeps a copy of the records: whether they may be out of date. */
export function SyncStatusLine() {
  return bridgeOf()?.features.localCopy ? <SyncStatus /> : null;
}

function SyncStatus() {
  const { text, formatWhen } = useI18n();
  const notice = useStore(syncNoticeStore);
  // The copy itself says so where it is all that shows.
  const shown = useReadOnly() ? null : notice;
  const since = shown?.kind === "stale" ? shown.when : null;
  const now = useNow(since !== null);
  if (!shown) return <span role="status" className="sr-only" />;
  return (
    <span
      role="status"
      className="flex min-w-0 items-center gap-space-6 px-space-10 text-caption text-secondary"
    >
      {shown.kind === "updating" ? (
        <>
          <Icon name="loader" size={12} className="animate-spin" />
          {text("web.sync.updating")}
        </>
      ) : (
        <>
          <span className="truncate">
            {since === null
              ? text("web.sync.mayBeOutOfDate")
              : text("web.sync.lastUpdated", { when: formatWhen(new Date(since), now) })}
          </span>
          <BaseButton
            track="common.tryAgain"
            availableReadOnly
            onClick={shown.retry}
            className={`shrink-0 ${LINK_BUTTON_CLASSES}`}
          >
            {text("common.tryAgain")}
          </BaseButton>
        </>
      )}
    </span>
  );
}
