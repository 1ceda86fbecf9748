import type { ReactNode } from "react";
import { Avatar } from "../../ui/avatar";
import { Icon } from "../../ui/icon";
import { MessageMarkdown } from "../markdown/text";
import { UserBubble, type UserBubbleProps } from "./user-bubble";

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

export function MessageBubble(props: (UserBubbleProps & { readonly author: "user" }) | CoworkerBubbleProps) {
  return props.author === "user" ? <UserBubble {...props} /> : <CoworkerBubble {...props} />;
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
