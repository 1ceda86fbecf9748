import { type ReactNode, useId, useState } from "react";
import { Avatar } from "../../../ui/avatar";
import { StatusBadge, type StatusTone } from "../../../ui/badge";
import { BaseButton, LINK_BUTTON_CLASSES } from "../../../ui/button";
import { Icon } from "../../../ui/icon";
import { NavLink } from "../../../ui/nav-link";
import { MessageMarkdown } from "../../markdown/text";
import { Chevron } from "../step-card";

export type TeamCardStatus =
  | { readonly kind: "badge"; readonly label: string; readonly tone: StatusTone }
  | { readonly kind: "word"; readonly label: string };

export interface TeamCardMessage {
  readonly id: string;
  /** Sorts messages and nested cards; what has none comes last. */
  readonly order?: number | undefined;
  readonly initial: string;
  readonly sender: string;
  /** Who wrote to whom, and when. */
  readonly meta: string;
  readonly text: string;
  /** Stands in place of the text. */
  readonly content?: ReactNode;
}

export interface TeamCardProps {
  readonly order?: number | undefined;
  readonly selfInitial: string;
  readonly otherInitial: string;
  /** Stand in place of the two initials. */
  readonly avatars?: ReactNode;
  readonly title: string;
  readonly countLabel: string;
  readonly status: TeamCardStatus;
  readonly readOnlyNote: string;
  readonly messages: readonly TeamCardMessage[];
  readonly nested?: readonly (TeamCardProps & { readonly id: string })[];
  readonly opens?: readonly { readonly href: string; readonly label: string }[];
  readonly presentation?: "card" | "nested";
}

/** What coworkers wrote to each other; the person can read it, not answer it. */
export function TeamCard(props: TeamCardProps) {
  const { title, countLabel, status, readOnlyNote, opens = [], presentation = "card" } = props;
  const [expanded, setExpanded] = useState(false);
  const titleId = useId();
  const edge = expanded || presentation === "nested" ? "border-strong" : "border-subtle";
  return (
    <section
      aria-labelledby={titleId}
      className={`overflow-hidden rounded-lg border text-small ${edge} ${presentation === "nested" ? "border-dashed" : ""}`}
    >
      <BaseButton
        track="chat.team.excerpt"
        availableReadOnly
        expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className="flex w-full flex-wrap items-center gap-x-space-12 gap-y-space-4 px-space-12 py-space-10 text-left transition-colors duration-(--duration-fast) ease-out hover:bg-raised focus-visible:-outline-offset-2"
      >
        {props.avatars ?? (
          <span aria-hidden="true" className="flex">
            <Avatar size="pair" initial={props.selfInitial} />
            <span className="-ml-space-8 flex">
              <Avatar size="pair" initial={props.otherInitial} />
            </span>
          </span>
        )}
        <span id={titleId} title={title} className="min-w-0 truncate font-semibold">
          {title}
        </span>
        <span className="text-caption text-secondary">{countLabel}</span>
        <span className="ml-auto flex items-center gap-space-8">
          {status.kind === "badge" ? (
            <StatusBadge label={status.label} tone={status.tone} />
          ) : (
            <span className="text-caption text-secondary">{status.label}</span>
          )}
          <Chevron expanded={expanded} />
        </span>
      </BaseButton>
      {expanded && (
        <div className="flex flex-col gap-space-12 border-subtle border-t px-space-12 py-space-12">
          {inOrder(props).map((entry) =>
            "sender" in entry ? (
              <TeamMessage key={entry.id} message={entry} />
            ) : (
              <TeamCard key={entry.id} {...entry} presentation="nested" />
            ),
          )}
          {opens.map(({ href, label }) => (
            <NavLink
              key={href}
              href={href}
              track="shell.open.chat"
              className={`wrap-anywhere self-start ${LINK_BUTTON_CLASSES}`}
            >
              {label}
            </NavLink>
          ))}
          <p className="flex gap-space-6 text-caption text-secondary">
            <span className="flex h-lh items-center">
              <Icon name="lock" size={12} />
            </span>
            {readOnlyNote}
          </p>
        </div>
      )}
    </section>
  );
}

const inOrder = ({ messages, nested = [] }: Pick<TeamCardProps, "messages" | "nested">) =>
  [...messages, ...nested].sort(
    (a, b) => (a.order ?? Number.MAX_SAFE_INTEGER) - (b.order ?? Number.MAX_SAFE_INTEGER),
  );

function TeamMessage({ message }: { readonly message: TeamCardMessage }) {
  const { initial, sender, meta, text, content } = message;
  const isNamedFirst = meta.startsWith(sender);
  return (
    <div className="flex gap-space-8">
      <span aria-hidden="true" className="flex h-lh items-center">
        <Avatar size="sm" initial={initial} />
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-space-4">
        <p className="wrap-anywhere text-caption text-secondary">
          {isNamedFirst && <strong className="font-semibold text-primary">{sender}</strong>}
          {isNamedFirst ? meta.slice(sender.length) : meta}
        </p>
        {content ?? <MessageMarkdown text={text} />}
      </div>
    </div>
  );
}
