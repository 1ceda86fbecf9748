import { useI18n } from "../i18n/use-i18n";
import { AlertLine } from "../ui/dialog";
import { toggleErrorToast } from "../ui/toasts";

/** Tells that a setting was not saved, and takes that back once one was. */
export const settingsSaveToast = (saved: boolean): void =>
  toggleErrorToast(saved, { key: "settings.saveFailedTitle" }, { detail: { key: "settings.saveFailed" } });

/** The same in a dialog, which no toast reaches over. */
export function SettingsSaveFailedLine() {
  const { text } = useI18n();
  return <AlertLine>{text("settings.saveFailed")}</AlertLine>;
}
