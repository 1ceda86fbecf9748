import type { I18n } from "../i18n/use-i18n";
import { toggleErrorToast } from "../ui/toasts";
import type { LimitChangeFailure } from "./change";

/** Says why a limit could not be changed, with another try where that can help; takes that away once it could. */
export function toastLimitChange(
  failure: LimitChangeFailure | null,
  key: string,
  text: I18n["text"],
  retry: () => void,
): void {
  const title = { key: "project.limits.saveFailedTitle" } as const;
  if (!failure) toggleErrorToast(true, title, { key });
  else if (failure.step === "changed")
    toggleErrorToast(false, title, { key, detail: { key: "change.outdated" } });
  else {
    const detail = failure.restored ? "change.failed.restored" : "change.failed.restore";
    const values = { failure: text(`change.failed.${failure.step}`) };
    toggleErrorToast(false, title, { key, retry, detail: { key: detail, values } });
  }
}
