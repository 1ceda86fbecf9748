import type { I18n } from "../i18n/use-i18n";
import { toggleErrorToast } from "../ui/toasts";
import type { LimitChangeFailure } from "./change";

/** Says why a limit could not be changed, with another try; takes that away once it could. */
export function toastLimitChange(
  failure: LimitChangeFailure | null,
  key: string,
  text: I18n["text"],
  retry: () => void,
): void {
  const detail =
    failure &&
    ({
      key: failure.restored ? "change.failed.restored" : "change.failed.restore",
      values: { failure: text(`change.failed.${failure.step}`) },
    } as const);
  const title = { key: "project.limits.saveFailedTitle" } as const;
  toggleErrorToast(failure === null, title, { key, retry, ...(detail && { detail }) });
}
