import { MessageAttachments } from "../chat/attachments/message-attachments";
import type { UploadRefusal, UploadState } from "../chat/attachments/upload-queue";
import { AttachmentRow, AttachmentUploadRow } from "../chat/attachments/upload-row";
import { Section } from "./specimens";

const STATES: readonly UploadState[] = ["waiting", "preparing", "uploading", "reconnecting", "processing"];
const REFUSALS: readonly UploadRefusal[] = [
  "failed",
  "diskFull",
  "lost",
  "gone",
  "expired",
  "empty",
  "wrongType",
  "typeMismatch",
  "heic",
  "tooLarge",
  "tooMany",
];
const MIB = 1_048_576;
const FILE = Object.defineProperty(new File([], "Report of the third quarter.pdf"), "size", {
  value: 12 * MIB,
});
const none = () => {};

/** Files in the composer and in the chat, however they stand. */
export function AttachmentSpecimens() {
  return (
    <Section title="Attachments">
      <div className="flex w-full max-w-measure flex-col gap-space-8">
        <AttachmentRow name="Plans" icon="folder" onRemove={none} />
        <AttachmentRow name="plan.pdf" icon="file" status="Ready" onRemove={none} />
        {[...STATES, ...REFUSALS.map((refused) => ({ refused }))].map((state) => (
          <AttachmentUploadRow
            key={JSON.stringify(state)}
            upload={{ id: "", file: FILE, state, sent: 5 * MIB, limit: 6 * MIB }}
            onCancel={none}
            onRetry={none}
            onReplace={none}
          />
        ))}
        <MessageAttachments
          attachments={[
            { kind: "folder", target: "/home/noa/plans" },
            { kind: "link", target: "https://example.com/report" },
            {
              kind: "file",
              target: "plan.pdf",
              uploaded: { kind: "document", attachment_id: "att_1", media_type: "application/pdf" },
            },
          ]}
        />
      </div>
    </Section>
  );
}
