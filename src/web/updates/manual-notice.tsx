/*
 * Shows an update that is installed by a system command, with a button to copy the command and,
 * where the status allows it, one that has the updater run the installation. The same content
 * appears bare, in a neutral banner or in an error banner. Pressing install calls performUpdate,
 * whose outcome reaches this component only through its props.
 */
import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import { useI18n } from "../i18n/use-i18n";
import { Banner } from "../ui/banner";
import { Button } from "../ui/button";
import { CopyButton } from "../ui/copy-button";
import { performUpdate } from "./desktop-update";

type ManualUpdate = Extract<UpdateStatus, { readonly state: "manual" }>;

interface ManualUpdateProps {
  readonly status: ManualUpdate;
  readonly pending: boolean;
  /** Leaves the command out. */
  readonly compact?: boolean;
  /**
   * Asks for the neutral banner; a failed attempt gets an error banner even without this.
   */
  readonly banner?: boolean;
}

/** For a package that the system's own installer has to install. */
export function ManualUpdateNotice({ status, pending, compact = false, banner = false }: ManualUpdateProps) {
  const { text } = useI18n();
  const { command } = status;
  const isInstalling = pending || status.attempt === "installing";
  // During a retry the status still says "failed" while pending is true. Installing wins then, so
  // the error disappears until the new attempt has ended.
  const isFailed = status.attempt === "failed" && !isInstalling;
  const detail = status.canInstall ? "updateReady.manual.detail" : "updateReady.manual.copyOnlyDetail";
  // The copy button stays in the compact form too, where the command itself is not shown.
  const content = (
    <span className="flex flex-col gap-space-10">
      <span aria-live="polite">{text(isInstalling ? "updateReady.installing.title" : detail)}</span>
      {!compact && (
        <code className="wrap-anywhere select-text rounded-md bg-raised px-space-10 py-space-6 text-left font-mono text-mono">
          {command}
        </code>
      )}
      <span className="flex flex-wrap gap-space-8">
        {status.canInstall && (
          <Button
            variant="primary"
            size="sm"
            track="updateReady.manual.install"
            busy={isInstalling}
            availableReadOnly
            onClick={() => void performUpdate("install-deb")}
          >
            {text("updateReady.manual.install")}
          </Button>
        )}
        <CopyButton size="sm" label="updateReady.manual.copy" content={command} />
      </span>
    </span>
  );
  // Has to come before the check of banner, or a failure would look like an ordinary notice.
  if (isFailed)
    return (
      <Banner
        tone="error"
        icon="triangle-alert"
        title={text("updateReady.failed.install.title")}
        detail={content}
      />
    );
  if (!banner) return content;
  return (
    <Banner
      tone="neutral"
      icon="circle-arrow-down"
      title={text("updateReady.manual.title")}
      detail={content}
    />
  );
}
