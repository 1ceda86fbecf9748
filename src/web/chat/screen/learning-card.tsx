import { isScheduledSource } from "@mivo/shared/coworkers/learned";
import { useHelperRuns } from "../../coworkers/helper-runs";
import { useI18n } from "../../i18n/use-i18n";
import { chatHash } from "../../router/hashes";
import { useSessionStatus } from "../../stores/sessions";
import { Icon } from "../../ui/icon";
import { NavLink } from "../../ui/nav-link";

interface LearningRunCardProps {
  /** The chat's id. */
  readonly workId: string;
  /** The coworker's name. */
  readonly agent: string;
}

/** Shows that the coworker learns from the chat just now. What it asks meanwhile stands with all other requests. */
export function LearningRunCard({ workId, agent }: LearningRunCardProps) {
  const { text } = useI18n();
  const { runs, helpers } = useHelperRuns();
  const run = runs.get(workId);
  const isOver = useSessionStatus(run?.sessionId ?? null)?.state === "done";
  if (!run || !helpers.has(run.sessionId) || isOver) return null;
  return (
    <div
      role="status"
      className="flex items-center gap-space-8 rounded-lg border border-subtle bg-surface px-space-14 py-space-10 text-secondary text-small"
    >
      <Icon name="sparkles" size={16} className="shrink-0 animate-pulse motion-reduce:animate-none" />
      <span className="wrap-anywhere min-w-0 flex-1">
        {text("chat.learning.running", {
          agent,
          source: isScheduledSource(run.source) ? "scheduled" : "chat",
        })}
      </span>
      <NavLink
        href={chatHash(run.sessionId)}
        track="chat.learning.watch"
        className="shrink-0 rounded-sm font-semibold hover:underline"
      >
        {text("chat.learning.watch")}
      </NavLink>
    </div>
  );
}
