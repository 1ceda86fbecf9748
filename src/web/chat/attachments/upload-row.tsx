import { useFormatLocale } from "../../i18n/region";
import { useI18n } from "../../i18n/use-i18n";
import { Button, IconButton } from "../../ui/button";
import { DownloadProgress } from "../../ui/download-progress";
import { Icon } from "../../ui/icon";
import type { IconName } from "../../ui/icons";
import { AttachmentThumb } from "./thumb";
import { refusalOf, type Upload } from "./upload-queue";
import { attachmentFailureKey, attachmentStateKey, FAILURE_ACTIONS } from "./upload-texts";

interface AttachmentRowProps {
  readonly name: string;
  readonly icon: IconName;
  readonly picture?: string | undefined;
  /** Says how the file stands. */
  readonly status?: string | undefined;
  readonly isBusy?: boolean;
  readonly progress?: { readonly size: number; readonly downloaded: number } | undefined;
  /** Left out where the person is asked below what to do about the file. */
  readonly onRemove?: (() => void) | undefined;
}

/** A file in the composer, attached or on its way. */
export function AttachmentRow(props: AttachmentRowProps) {
  const { name, icon, picture, status, isBusy = false, progress, onRemove } = props;
  const { text } = useI18n();
  return (
    <div className="flex items-center gap-space-8 rounded-lg border border-subtle bg-canvas p-space-6">
      <AttachmentThumb icon={icon} picture={picture} />
      <div className="flex min-w-0 flex-1 flex-col gap-space-2">
        <span className="truncate text-small" title={name}>
          {name}
        </span>
        <span
          // Progress is not read aloud with each step.
          role={progress ? undefined : "status"}
          className="flex items-center gap-space-4 text-caption text-secondary empty:hidden"
        >
          {isBusy && <Icon name="loader" size={12} className="animate-spin" />}
          {status && <span className="truncate">{status}</span>}
        </span>
        {progress && <DownloadProgress label={status ?? name} status={progress} />}
      </div>
      {onRemove && (
        <IconButton
          icon="x"
          track="composer.attach.remove"
          label={text("composer.attach.remove", { name })}
          onClick={onRemove}
        />
      )}
    </div>
  );
}

interface AttachmentUploadRowProps {
  readonly upload: Upload;
  readonly onCancel: () => void;
  readonly onRetry: () => void;
  /** Lets the person choose another file in its place. */
  readonly onReplace: () => void;
}

/** A file on its way to the Runtime, or why it cannot go there. */
export function AttachmentUploadRow({ upload, onCancel, onRetry, onReplace }: AttachmentUploadRowProps) {
  const { text } = useI18n();
  const locale = useFormatLocale();
  const { file, state, sent, preview } = upload;
  const refused = refusalOf(upload);
  const status = attachmentStateKey(upload, text, locale);
  const isCounted = (state === "uploading" || state === "reconnecting") && sent !== undefined;
  const row = (
    <AttachmentRow
      name={file.name}
      icon="file"
      picture={refused === "typeMismatch" || refused === "heic" ? undefined : preview}
      status={status}
      isBusy={refused === null && state !== "waiting" && !isCounted}
      progress={isCounted ? { size: file.size, downloaded: sent } : undefined}
      onRemove={refused === null ? onCancel : undefined}
    />
  );
  if (refused === null) return row;
  const failure = attachmentFailureKey(upload, refused, locale);
  const action = FAILURE_ACTIONS[refused];
  return (
    <div className="flex flex-col gap-space-6">
      {row}
      <div
        role={refused === "expired" ? "status" : "alert"}
        className="flex flex-wrap items-center gap-space-8 px-space-6 text-small"
      >
        <span className="wrap-anywhere min-w-0 flex-1 basis-aside text-pretty">
          {text(failure.key, failure.values)}
        </span>
        {action && (
          <Button
            variant="secondary"
            size="sm"
            track={action}
            onClick={action === "composer.attach.retry" ? onRetry : onReplace}
          >
            {text(action)}
          </Button>
        )}
        <Button
          variant="secondary"
          size="sm"
          track="composer.attach.removeAction"
          label={text("composer.attach.remove", { name: file.name })}
          onClick={onCancel}
        >
          {text("composer.attach.removeAction")}
        </Button>
      </div>
    </div>
  );
}
