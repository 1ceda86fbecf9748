/*
 * Collects the ended runs of scheduled tasks and lists them with a link to open and a button to
 * dismiss. The hook narrows the chats to unseen runs, reads the statuses of their sessions and
 * joins both with the records, unless a preview supplies results of its own. The section asks for
 * the histories of the live sessions, from which RunSummary reads each summary; preview results
 * carry theirs already. Opening and dismissing both mark the result as seen, and runs with that
 * mark are left out by unseenRuns.
 */
import { Suspense, useId, useMemo } from "react";
import { markResultSeen } from "../../chat/open/read-marks";
import type { I18n } from "../../i18n/use-i18n";
import { chatHash } from "../../router/hashes";
import { useChatsView, useCoworkers, useProjects, useTrainedTasks } from "../../stores/records";
import { useStatusesOf } from "../../stores/sessions";
import { useSessionHistories } from "../../sync/session-histories";
import { scheduleLabel } from "../../tasks/schedule-text";
import { IconButton, LINK_BUTTON_CLASSES } from "../../ui/button";
import { Icon } from "../../ui/icon";
import { lazyComponent } from "../../ui/lazy-component";
import { NavLink } from "../../ui/nav-link";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { type PreviewResult, useNeedsPreview } from "../preview";
import { collectScheduledResults, type ScheduledResult, unseenRuns } from "./results-model";

/**
 * The two shapes are told apart by their keys: a live result has `activeSessionId` and no
 * `summary`. Adding `summary` to ScheduledResult would send live items down the preview branch
 * below.
 */
type ShownResult = ScheduledResult | PreviewResult;

/** Reads Markdown, and comes no later than the run's history. */
const RunSummary = lazyComponent(async () => (await import("./run-summary")).RunSummary);

/** What scheduled tasks brought, until the person has looked at it. */
export function useScheduledResults(): readonly ShownResult[] {
  const preview = useNeedsPreview();
  const chats = useChatsView();
  const coworkers = useCoworkers();
  const projects = useProjects();
  const tasks = useTrainedTasks();
  const runs = useMemo(() => unseenRuns(chats), [chats]);
  // One id for each run, in the order of the runs. collectScheduledResults pairs `statuses[index]`
  // with `runs[index]`, so filtering or sorting here would give runs the status of another
  // session.
  const sessionIds = useMemo(() => runs.map(({ value }) => value.active_session_id), [runs]);
  const statuses = useStatusesOf(sessionIds);
  const results = useMemo(
    () => collectScheduledResults({ runs, coworkers, projects, tasks, statuses }),
    [runs, coworkers, projects, tasks, statuses],
  );
  // An empty preview list still replaces the live results, because `??` passes over only null and
  // undefined.
  return preview?.results ?? results;
}

interface ResultsSectionProps {
  readonly results: readonly ShownResult[];
  readonly i18n: I18n;
  readonly moment: Date;
}

export function ResultsSection({ results, i18n, moment }: ResultsSectionProps) {
  const headingId = useId();
  // The live sessions as one string, such as "a,b"; preview items without a session add nothing.
  // Being a string, it compares equal between renders while the sessions and their order stay the
  // same.
  const sessions = results
    .flatMap((item) => ("activeSessionId" in item ? [item.activeSessionId] : []))
    .join();
  // Has to stand before the early return, since React needs the same hooks in the same order on
  // each render.
  useSessionHistories({ statuses: sessions, histories: sessions, failures: "" });
  if (results.length === 0) return null;
  return (
    <section aria-labelledby={headingId} className="flex flex-col gap-space-12">
      <h2 id={headingId} className="font-semibold text-subheading">
        {i18n.text("needsYou.results", { count: String(results.length) })}
      </h2>
      <ul className={`${LIST_CARD_CLASSES} overflow-hidden`}>
        {results.map((item) =>
          "summary" in item ? (
            <ScheduledResultItem key={item.sessionId} item={item} i18n={i18n} moment={moment} />
          ) : (
            <LiveResult key={item.sessionId} item={item} i18n={i18n} moment={moment} />
          ),
        )}
      </ul>
    </section>
  );
}

interface LiveResultProps extends Omit<ResultsSectionProps, "results"> {
  readonly item: ScheduledResult;
}

/**
 * Draws the same row in both states: with an empty summary while RunSummary is loading, then with
 * the summary it reads. The link and the dismiss button are therefore there from the start.
 * `shown` is the function that RunSummary calls as its children.
 */
function LiveResult({ item, ...props }: LiveResultProps) {
  const shown = (summary: string) => <ScheduledResultItem {...props} item={{ ...item, summary }} />;
  return (
    <Suspense fallback={shown("")}>
      <RunSummary sessionId={item.activeSessionId}>{shown}</RunSummary>
    </Suspense>
  );
}

interface ScheduledResultItemProps extends Omit<ResultsSectionProps, "results"> {
  /**
   * `project` and `schedule` come from ScheduledResult because they may be null there, so that one
   * row component can take both kinds of result.
   */
  readonly item: Omit<PreviewResult, "project" | "schedule"> & Pick<ScheduledResult, "project" | "schedule">;
}

function ScheduledResultItem({ item, i18n, moment }: ScheduledResultItemProps) {
  const { text, formatWhen } = i18n;
  const { sessionId, task, agent, project, schedule, summary, at, late } = item;
  // An empty summary means that the history is still loading or that the run reported nothing; the
  // title then names the task alone. The line is cut off when too long, so the full text also goes
  // into the `title` attribute.
  const title =
    summary === ""
      ? text("needsYou.result.noSummary", { task })
      : text("needsYou.result.title", { task, summary });
  // A null project is a run outside projects and gets the personal label in its place.
  const place = {
    agent,
    project: project ?? text("sidebar.personal"),
    when: formatWhen(new Date(at), moment),
  };
  const meta = schedule
    ? text("needsYou.result.meta", { ...place, schedule: scheduleLabel(i18n, schedule) })
    : text("needsYou.result.metaNoSchedule", place);
  return (
    <li
      data-needs-result
      className="flex items-center gap-space-12 py-space-10 pr-space-8 pl-space-14 phone:flex-wrap"
    >
      <div className="flex min-w-0 flex-1 basis-aside items-center gap-space-12">
        <span className="text-success">
          <Icon name="check" />
        </span>
        <div className="flex min-w-0 flex-1 flex-col">
          <p title={title} className="truncate font-semibold text-small">
            {title}
          </p>
          <p className="wrap-anywhere text-caption text-secondary">
            {late ? [meta, text("skills.runs.late")].join(" · ") : meta}
          </p>
        </div>
      </div>
      <div className="flex items-center gap-space-8 phone:ml-space-28">
        <NavLink
          href={chatHash(sessionId)}
          track="needsYou.openResult"
          className={LINK_BUTTON_CLASSES}
          onClick={() => markResultSeen(sessionId)}
        >
          {text("needsYou.openResult")}
        </NavLink>
        <IconButton
          icon="x"
          track="common.dismiss"
          label={text("common.dismiss")}
          onClick={() => markResultSeen(sessionId)}
        />
      </div>
    </li>
  );
}
