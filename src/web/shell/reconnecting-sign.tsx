import { useEffect, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { useStale } from "../stores/loaded";
import { useHeldByPerson } from "../sync/load-holds";
import { Icon } from "../ui/icon";
import { PageSign } from "../ui/page-signs";

/** Most losses are over before anybody would notice. */
const QUIET_MS = 1000;

/** Says that the Runtime is away; the screen keeps what it shows meanwhile. */
export function ReconnectingSign() {
  const { text } = useI18n();
  const isStale = useStale();
  const isHeldByPerson = useHeldByPerson();
  const [isShown, setIsShown] = useState(false);
  useEffect(() => {
    if (!isStale) return;
    const timer = setTimeout(() => setIsShown(true), QUIET_MS);
    return () => {
      clearTimeout(timer);
      setIsShown(false);
    };
  }, [isStale]);
  if (!isShown) return null;
  return (
    <PageSign>
      {isHeldByPerson ? (
        <Icon name="pencil" size={14} className="text-accent-text" />
      ) : (
        <Icon name="loader" size={14} className="animate-spin text-accent-text" />
      )}
      {text(isHeldByPerson ? "setup.reconnecting.unsaved" : "setup.reconnecting.title")}
    </PageSign>
  );
}
