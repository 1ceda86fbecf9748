import type { Attachment } from "@mivo/shared/records/attachment";
import type { ReactNode } from "react";
import { Avatar } from "../../ui/avatar";
import { Icon } from "../../ui/icon";
import { MessageAttachments } from "../attachments/message-attachments";
import { MessageMarkdown } from "../markdown/text";
import { UserBubbleText } from "../markdown/user-text";
import { STATUS_ROW } from "./scroll";

interface UserBubbleProps {
  readonly author: "user";
  readonly text: string;
  /** What went with the message. */
  readonly files?: readonly Attachment[] | undefined;
  /** The message waits; what the person can do about it stands beside the reason. */
  readonly queued?: { readonly note: string; readonly actions: ReactNode } | undefined;
  readonly children?: ReactNode;
  /** Stands under the bubble. */
  readonly note?: ReactNode;
}

interface CoworkerBubbleProps {
  readonly author: "coworker";
  readonly initial: string;
  readonly name: string;
  readonly leadLabel?: string | undefined;
  /** The trained task that the coworker follows. */
  readonly task?: string | undefined;
  /** Markdown; "" shows none. */
  readonly text: string;
  readonly children?: ReactNode;
}

export function MessageBubble(props: UserBubbleProps | CoworkerBubbleProps) {
  return props.author === "user" ? <UserBubble {...props} /> : <CoworkerBubble {...props} />;
}

/** Puts what stands between the messages in line with a coworker's words. */
export const BESIDE_AVATAR_CLASS = "pl-[calc(var(--spacing-avatar-md)+var(--spacing-space-10))]";

export const USER_BUBBLE_CLASS =
  "wrap-anywhere min-w-0 max-w-full rounded-bubble rounded-br-xs px-space-14 py-space-10";

function UserBubble({ text, files = [], queued, children, note }: UserBubbleProps) {
  const look = queued ? "border border-strong text-secondary" : "bg-raised";
  return (
    <div
      {...(queued && STATUS_ROW)}
      className="flex max-w-bubble flex-col items-end gap-space-4 self-end phone:max-w-[88%]"
    >
      {files.length > 0 && <MessageAttachments attachments={files} />}
      {(text !== "" || children) && (
        <div className={`[unicode-bidi:plaintext] whitespace-pre-wrap ${USER_BUBBLE_CLASS} ${look}`}>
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

function CoworkerBubble({ initial, name, leadLabel, task, text, children }: CoworkerBubbleProps) {
  return (
    <div className="flex gap-space-10">
      <Avatar initial={initial} />
      <div className="flex min-w-0 flex-1 flex-col gap-space-8">
        <div className="flex min-h-avatar-md flex-wrap items-center gap-x-space-8 gap-y-space-4">
          <span className="truncate font-semibold text-small">{name}</span>
          {leadLabel !== undefined && (
            <span className="rounded-full bg-raised px-space-8 text-caption text-secondary">{leadLabel}</span>
          )}
          {task !== undefined && (
            <span
              title={task}
              className="flex h-badge min-w-0 items-center gap-space-4 rounded-full bg-raised px-space-8 text-caption text-secondary"
            >
              <Icon name="sparkles" size={12} />
              <span className="truncate">{task}</span>
            </span>
          )}
        </div>
        {text !== "" && <MessageMarkdown text={text} />}
        {children}
      </div>
    </div>
  );
}
