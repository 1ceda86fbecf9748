import type { Attachment } from "@mivo/shared/records/attachment";
import { useI18n } from "../../i18n/use-i18n";
import { Icon } from "../../ui/icon";
import { AutolinkText } from "../markdown/user-text";
import { attachmentDisplayName } from "./display-name";
import { AttachmentTile } from "./tile";

/** What people call a document of the type; the names of others say it as well. */
const TYPE_LABELS: ReadonlyMap<string, string> = new Map([
  ["application/pdf", "PDF"],
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.document", "DOCX"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", "XLSX"],
  ["application/vnd.openxmlformats-officedocument.presentationml.presentation", "PPTX"],
]);

/** A sent message names files and folders alike by their paths alone; those of folders hardly ever end in a type. */
const iconOf = ({ kind, target, uploaded }: Attachment) =>
  kind === "file" && !uploaded && !/[^/\\]\.[^./\\]+$/.test(target) ? "folder" : kind;

/** The files, folders and links of a message that was sent. */
export function MessageAttachments({ attachments }: { readonly attachments: readonly Attachment[] }) {
  const { text } = useI18n();
  const pictures = attachments.flatMap(({ target, uploaded }) =>
    uploaded?.kind === "image" ? [{ name: target, id: uploaded.attachment_id }] : [],
  );
  const others = attachments.filter(({ uploaded }) => uploaded?.kind !== "image");
  return (
    <div className="flex min-w-0 max-w-full flex-col items-end gap-space-8">
      {pictures.length > 0 && (
        <div className="flex max-w-full flex-wrap justify-end gap-space-8">
          {pictures.map(({ id, name }) => (
            <AttachmentTile key={id} id={id} name={name} />
          ))}
        </div>
      )}
      {others.length > 0 && (
        <ul
          aria-label={text("composer.attach.list")}
          className="flex max-w-full flex-wrap justify-end gap-space-6"
        >
          {others.map((attachment) => {
            const { kind, target, uploaded } = attachment;
            return (
              <li
                key={uploaded?.attachment_id ?? target}
                title={target}
                className="flex min-w-0 max-w-full items-center gap-space-6 rounded-lg border border-subtle bg-surface px-space-10 py-space-6 text-small"
              >
                <Icon name={iconOf(attachment)} size={14} className="text-secondary" />
                <span className="truncate">
                  <AutolinkText text={attachmentDisplayName({ kind, target })} />
                </span>
                <span className="shrink-0 text-caption text-secondary empty:hidden">
                  {TYPE_LABELS.get(uploaded?.media_type ?? "")}
                </span>
              </li>
            );
          })}
        </ul>
      )}
    </div>
  );
}
