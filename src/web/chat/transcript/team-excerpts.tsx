import type { MailExchange } from "./model/mail";
import { type ExcerptContext, teamExcerptProps } from "./thread-team/excerpt-props";
import { TeamCard } from "./thread-team/team-card";
import { ThreadTeam } from "./thread-team/thread-team";

interface TeamExcerptsProps extends ExcerptContext {
  readonly excerpts: readonly MailExchange[];
  /** The name of the thread's lead, in whose chat they show. */
  readonly lead: string | null;
}

/** What a chat's coworker wrote with others at one point of its work. */
export function TeamExcerpts({ excerpts, lead, ...context }: TeamExcerptsProps) {
  const inThread = lead === null ? [] : excerpts.filter(({ report }) => !report);
  const single = excerpts.filter((excerpt) => !inThread.includes(excerpt));
  return (
    <>
      {lead !== null && inThread.length > 0 && <ThreadTeam {...context} excerpts={inThread} lead={lead} />}
      {single.map((excerpt) => (
        <TeamCard key={excerpt.key} {...teamExcerptProps(excerpt, context, false)} />
      ))}
    </>
  );
}
