import type { Attachment } from "@mivo/shared/records/attachment";
import { useEffect, useEffectEvent, useRef } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { attachmentKey } from "../../stores/draft";
import { HiddenFileInput } from "../../ui/file-input";
import { Icon } from "../../ui/icon";
import type { Attach } from "./attach";
import { attachmentDisplayName } from "./display-name";
import { useAttachmentPreview } from "./preview";
import type { Upload } from "./upload-queue";
import { AttachmentRow, AttachmentUploadRow } from "./upload-row";

/** So many pictures have a row of their own; the others wait behind a line. */
const SHOWN_PICTURES = 2;

interface AttachmentListProps {
  readonly attach: Attach;
  /** A file went with the button that had the focus. */
  readonly onFocusLost: () => void;
}

/** What is attached to the message in the composer, and what is on its way there. */
export function AttachmentList({ attach, onFocusLost }: AttachmentListProps) {
  const { text } = useI18n();
  const { items, uploads, chosen } = attach;
  const picker = useRef<HTMLInputElement>(null);
  const replaced = useRef<string | null>(null);
  useFocusAfterRemoval(items.length + uploads.length, onFocusLost);
  if (items.length === 0 && uploads.length === 0) return null;
  const pictures = items.filter(({ uploaded }) => uploaded?.kind === "image");
  const folded = pictures.slice(SHOWN_PICTURES);
  const draw = (item: Attachment) => (
    <li key={attachmentKey(item)} className="min-w-0">
      <AttachmentChip item={item} draftId={attach.draftId} onRemove={() => attach.remove(item)} />
    </li>
  );
  const isRefused = ({ state }: Upload) => typeof state !== "string";
  const drawUpload = (upload: Upload) => (
    <li key={upload.id} className={`min-w-0 ${isRefused(upload) ? "col-span-full" : ""}`}>
      <AttachmentUploadRow
        upload={upload}
        onCancel={() => attach.cancelUpload(upload.id)}
        onRetry={() => attach.retryUpload(upload.id)}
        onReplace={() => {
          replaced.current = upload.id;
          picker.current?.click();
        }}
      />
    </li>
  );
  const gridClass = "grid grid-cols-2 gap-space-6 phone:grid-cols-1";
  return (
    <div className="flex min-w-0 basis-full flex-col gap-space-6 p-space-4">
      <div className="flex max-h-[40dvh] flex-col gap-space-6 overflow-y-auto">
        <ul aria-label={text("composer.attach.list")} className={gridClass}>
          {/* What the person has to decide about stands where they see it. */}
          {uploads.filter(isRefused).map(drawUpload)}
          {chosen.map((row) =>
            "target" in row ? !folded.includes(row) && draw(row) : !isRefused(row) && drawUpload(row),
          )}
        </ul>
        {folded.length > 0 && (
          <details className="group">
            <summary className="flex cursor-pointer list-none items-center gap-space-6 px-space-6 text-secondary text-small">
              <Icon name="chevron-down" size={14} className="-rotate-90 group-open:rotate-0" />
              {text("composer.attach.moreImages", { count: folded.length })}
            </summary>
            <ul className={`${gridClass} pt-space-6`}>{folded.map(draw)}</ul>
          </details>
        )}
      </div>
      {uploads.length > 0 && (
        <p className="px-space-6 text-caption text-secondary">
          {text(attach.holdsSend ? "composer.attach.holdHint" : "composer.attach.lostHint")}
        </p>
      )}
      <HiddenFileInput
        ref={picker}
        label={text("composer.attach.choose")}
        track="composer.attach.choose"
        onFiles={(files) => {
          if (files.length === 0) return;
          if (replaced.current !== null) attach.replaceUpload(replaced.current, files);
          replaced.current = null;
        }}
      />
    </div>
  );
}

function useFocusAfterRemoval(count: number, onFocusLost: () => void): void {
  const before = useRef(count);
  const focusLost = useEffectEvent(onFocusLost);
  useEffect(() => {
    const isFewer = count < before.current;
    before.current = count;
    if (isFewer && document.activeElement === document.body) focusLost();
  }, [count]);
}

interface AttachmentChipProps {
  readonly item: Attachment;
  readonly draftId: string;
  readonly onRemove: () => void;
}

function AttachmentChip({ item, draftId, onRemove }: AttachmentChipProps) {
  const { text } = useI18n();
  const name = attachmentDisplayName(item);
  const { uploaded, kind } = item;
  if (uploaded?.kind === "image")
    return <AttachedPicture id={uploaded.attachment_id} name={name} draftId={draftId} onRemove={onRemove} />;
  const status = uploaded ? text("composer.attach.ready") : undefined;
  return <AttachmentRow name={name} icon={kind} status={status} onRemove={onRemove} />;
}

interface AttachedPictureProps extends Omit<AttachmentChipProps, "item"> {
  readonly id: string;
  readonly name: string;
}

function AttachedPicture({ id, name, draftId, onRemove }: AttachedPictureProps) {
  const { text } = useI18n();
  const { source } = useAttachmentPreview(id, draftId);
  return (
    <AttachmentRow
      name={name}
      icon="file"
      picture={source}
      status={text("composer.attach.ready")}
      onRemove={onRemove}
    />
  );
}
