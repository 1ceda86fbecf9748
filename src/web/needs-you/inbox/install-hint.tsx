import { useState } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { Banner } from "../../ui/banner";

const STORAGE_KEY = "mivo.installHint";
const DISMISSED = "dismissed";

/** What tells whether Mivo could go to the phone's home screen. */
interface InstallHintHost {
  readonly userAgent: string;
  readonly touchPoints: number;
  /** The page runs from the home screen already. */
  readonly standalone: boolean;
  readonly storage: Pick<Storage, "getItem" | "setItem">;
}

const installHintEnvironment = (): InstallHintHost => ({
  userAgent: navigator.userAgent,
  touchPoints: navigator.maxTouchPoints,
  standalone:
    matchMedia("(display-mode: standalone)").matches ||
    ("standalone" in navigator && navigator.standalone === true),
  storage: localStorage,
});

/** An iPad calls itself a Macintosh, which has no touch screen. */
const showsInstallHint = ({ userAgent, touchPoints, standalone, storage }: InstallHintHost): boolean =>
  !standalone &&
  (/\b(?:iPhone|iPad|iPod)\b/.test(userAgent) || (/\bMacintosh\b/.test(userAgent) && touchPoints > 1)) &&
  storage.getItem(STORAGE_KEY) !== DISMISSED;

/** Tells people who use Mivo in the browser of an iPhone or iPad how to open it like an app. */
export function InstallHint({ host }: { readonly host?: InstallHintHost }) {
  const { text } = useI18n();
  const [environment] = useState(() => host ?? installHintEnvironment());
  const [isShown, setIsShown] = useState(() => showsInstallHint(environment));
  if (!isShown) return null;
  return (
    <Banner
      tone="neutral"
      icon="share"
      title={text("needsYou.installHint.title")}
      detail={text("needsYou.installHint.body")}
      action={{
        label: text("needsYou.installHint.dismiss"),
        track: "needsYou.installHint.dismiss",
        availableReadOnly: true,
        onClick() {
          environment.storage.setItem(STORAGE_KEY, DISMISSED);
          setIsShown(false);
        },
      }}
    />
  );
}
