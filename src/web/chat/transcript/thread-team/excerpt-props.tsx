import type { I18n } from "../../../i18n/use-i18n";
import { chatHash } from "../../../router/hashes";
import type { MailExchange, MailLine, StatusMark } from "../model/mail";
import { TeamMessageBody } from "../team-message";
import type { TeamCardMessage, TeamCardProps, TeamCardStatus } from "./team-card";

export interface ExcerptContext {
  /** The chat's coworker. */
  readonly agent: string;
  readonly text: I18n["text"];
  readonly formatTime: (date: Date) => string;
}

export function teamExcerptProps(
  excerpt: MailExchange,
  context: ExcerptContext,
  nested: boolean,
): TeamCardProps {
  const { selfName: agent, otherName: other, lines, destinations, selfInitial, otherInitial } = excerpt;
  const { text } = context;
  return {
    order: lines[0]?.at,
    selfInitial,
    otherInitial,
    title: nested ? text("chat.team.nested", { agent, other }) : text("chat.team.excerpt", { other }),
    countLabel: text("chat.team.messages", { count: lines.length }),
    status: statusBadge(excerpt.mark, text),
    readOnlyNote: text("chat.team.readOnly", { agent: context.agent }),
    messages: lines.map((line) => teamMessageEntry(line, context)),
    nested: excerpt.nested.map((each) => ({ id: each.key, ...teamExcerptProps(each, context, true) })),
    opens: destinations.map(({ sessionId, title }) => ({
      href: chatHash(sessionId),
      label:
        destinations.length === 1
          ? text("chat.team.open", { other })
          : text("chat.team.openTitled", { other, title }),
    })),
  };
}

export function teamMessageEntry(
  { id, at, initial, fromName: from, toName: to, text: body, subject = "" }: MailLine,
  { text, formatTime }: Pick<ExcerptContext, "text" | "formatTime">,
): TeamCardMessage {
  return {
    id,
    order: at,
    initial,
    sender: from,
    text: body,
    meta: text("chat.team.messageHeader", { from, to, time: formatTime(new Date(at)) }),
    content: (
      <TeamMessageBody
        body={body}
        subject={subject}
        showDetails={text("chat.ask.showDetails")}
        hideDetails={text("chat.ask.hideDetails")}
      />
    ),
  };
}

export function statusBadge(mark: StatusMark, text: I18n["text"]): TeamCardStatus {
  switch (mark.kind) {
    case "working":
      return { kind: "badge", label: text("status.working"), tone: "working" };
    case "needs":
      return { kind: "badge", label: text("status.needsYou"), tone: "needs" };
    case "word":
      return { kind: "word", label: text(mark.key) };
  }
}
