import type { I18n } from "../../../i18n/use-i18n";
import { useI18n } from "../../../i18n/use-i18n";
import { Avatar } from "../../../ui/avatar";
import type { MailExchange, StatusMark } from "../model/mail";
import { statusBadge, teamMessageEntry } from "./excerpt-props";
import { flattenExcerpts } from "./lists";
import { TeamCard } from "./team-card";

interface ThreadTeamProps {
  readonly excerpts: readonly MailExchange[];
  /** The lead's name. */
  readonly lead: string;
  readonly text: I18n["text"];
  readonly formatTime: (date: Date) => string;
}

/** What a thread's lead asked of the others, as one conversation. */
export function ThreadTeam({ excerpts, lead, text, formatTime }: ThreadTeamProps) {
  const { formatList } = useI18n();
  const all = flattenExcerpts(excerpts);
  const lines = [...new Map(all.flatMap((each) => each.lines).map((line) => [line.id, line])).values()];
  lines.sort((a, b) => a.at - b.at);
  const others = [...new Map(excerpts.map((each) => [each.otherName, each.otherInitial]))];
  return (
    <TeamCard
      selfInitial=""
      otherInitial=""
      avatars={
        <span aria-hidden="true" className="flex gap-space-4">
          {others.map(([name, initial]) => (
            <Avatar key={name} size="sm" initial={initial} />
          ))}
        </span>
      }
      title={text("chat.thread.asked", { names: formatList(others.map(([name]) => name)) })}
      countLabel={text("chat.team.messages", { count: lines.length })}
      status={statusBadge(threadMark(all), text)}
      readOnlyNote={text("chat.thread.readOnly", { agent: lead })}
      messages={lines.map((line, order) => ({ ...teamMessageEntry(line, { text, formatTime }), order }))}
    />
  );
}

/** What the person most needs to know: that somebody waits for them, that somebody works, then what is not done. */
function threadMark(excerpts: readonly MailExchange[]): StatusMark {
  const marks = excerpts.map(({ mark }) => mark);
  return (
    marks.find(({ kind }) => kind === "needs") ??
    marks.find(({ kind }) => kind === "working") ??
    marks.find((mark) => mark.kind === "word" && mark.key !== "status.done") ?? {
      kind: "word",
      key: "status.done",
    }
  );
}
