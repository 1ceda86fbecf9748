import type { Attachment } from "@mivo/shared/records/attachment";
import type { ReactNode } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { MessageAttachments } from "../attachments/message-attachments";
import { UserBubbleText } from "../markdown/user-text";
import { USER_BUBBLE_CLASS } from "./bubble-classes";
import { STATUS_ROW } from "./scroll";

export interface UserBubbleProps {
  readonly text: string;
  /** What went with the message. */
  readonly files?: readonly Attachment[] | undefined;
  /** The message waits; what the person can do about it stands beside the reason. */
  readonly queued?: { readonly note: string; readonly actions: ReactNode } | undefined;
  readonly children?: ReactNode;
  /** Stands under the bubble. */
  readonly note?: ReactNode;
}

/** What the person wrote. */
export function UserBubble({ text, files = [], queued, children, note }: UserBubbleProps) {
  const { text: translate } = useI18n();
  const look = queued ? "border border-strong text-secondary" : "bg-raised";
  return (
    // biome-ignore lint/a11y/useSemanticElements: a message, not a group of fields.
    <div
      role="group"
      aria-label={translate("chat.fromYou")}
      {...(queued && STATUS_ROW)}
      className="flex max-w-bubble flex-col items-end gap-space-4 self-end phone:max-w-[88%]"
    >
      {files.length > 0 && <MessageAttachments attachments={files} />}
      {(text !== "" || children) && (
        <div
          data-private="true"
          className={`[unicode-bidi:plaintext] whitespace-pre-wrap ${USER_BUBBLE_CLASS} ${look}`}
        >
          {text !== "" && <UserBubbleText text={text} />}
          {children}
        </div>
      )}
      {queued && (
        <div className="flex flex-wrap items-center justify-end gap-x-space-8 text-caption text-secondary">
          <span className="wrap-anywhere min-w-0">{queued.note}</span>
          {queued.actions}
        </div>
      )}
      {note}
    </div>
  );
}
