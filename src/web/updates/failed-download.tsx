/*
 * Shows a failed download as an error banner with two ways on: a retry through the updater, and a
 * link to the installer.
 */
import { useI18n } from "../i18n/use-i18n";
import { Banner } from "../ui/banner";
import { Button } from "../ui/button";
import { performUpdate } from "./desktop-update";
import { DesktopDownloadLink } from "./download-link";

/** Leaves the person the installer itself. */
export function FailedDownload({ url, pending }: { readonly url: string; readonly pending: boolean }) {
  const { text } = useI18n();
  // Also serves as the report's code, which stays the same while the title changes with the
  // language.
  const key = "updateReady.failed.download.title";
  const title = text(key);
  // Only the retry is disabled while a step is pending; the link stays usable.
  return (
    <Banner
      tone="error"
      icon="triangle-alert"
      title={title}
      detail={
        <span className="flex flex-wrap items-center gap-space-12">
          {text("updateReady.failed.download.detail")}
          <Button
            variant="secondary"
            size="sm"
            track="updateReady.retry"
            disabled={pending}
            availableReadOnly
            onClick={() => void performUpdate("download")}
          >
            {text("updateReady.retry")}
          </Button>
          <DesktopDownloadLink url={url} />
        </span>
      }
      report={{ title, code: key, key }}
    />
  );
}
