/*
 * Lists the latest chats that a schedule started for one task, each with its time and how it went.
 * recentRuns selects and orders them from the chats store, and every row then looks up its own
 * badge from the chat's active session. Chats of the task without a scheduled time are left out.
 */
import { useCallback } from "react";
import { useStoreSelector } from "../../hooks/use-store";
import { useI18n } from "../../i18n/use-i18n";
import { chatHash } from "../../router/hashes";
import { chatsStore, type RecordRow } from "../../stores/records";
import { StatusBadge } from "../../ui/badge";
import { NavLink } from "../../ui/nav-link";
import { LIST_CARD_CLASSES } from "../../ui/page-classes";
import { useRunBadge } from "./run-badge";

/**
 * Applied after sorting, so of ten runs the two oldest fall away.
 */
const RECENT_RUNS_MAX = 8;

type ChatRow = RecordRow<"chats">;

/**
 * The scheduled time in milliseconds, not the time of the actual start. Null gives no usable
 * number, which is why recentRuns filters such chats out before it sorts.
 */
const slotOf = ({ value }: ChatRow) => Date.parse(value.scheduled_for ?? "");

/** The chats in which the task last ran by itself, the latest first. */
const recentRuns = (taskId: string, chats: readonly ChatRow[]): readonly ChatRow[] =>
  chats
    .filter(({ value }) => value.trained_task_id === taskId && value.scheduled_for !== null)
    .sort((a, b) => slotOf(b) - slotOf(a))
    .slice(0, RECENT_RUNS_MAX);

/** How it went when the task ran by itself. */
export function RecentRunsList({ taskId }: { readonly taskId: string }) {
  const { text } = useI18n();
  // recentRuns builds a new array on every call. useCallback keeps the selector itself the same
  // between renders until taskId changes.
  const runs = useStoreSelector(
    chatsStore,
    useCallback((chats: readonly ChatRow[]) => recentRuns(taskId, chats), [taskId]),
  );
  return (
    <section className="flex flex-col gap-space-12">
      <h2 className="font-strong text-subheading">{text("skills.runs.title")}</h2>
      {runs.length === 0 ? (
        <p className="text-secondary text-small">{text("skills.runs.empty")}</p>
      ) : (
        <ul className={LIST_CARD_CLASSES}>
          {runs.map((run) => (
            <RunRow key={run.id} run={run} />
          ))}
        </ul>
      )}
    </section>
  );
}

/**
 * The link's after element is stretched over the whole list item, which is relative for that
 * purpose, so a click anywhere in the row opens the chat.
 */
function RunRow({ run }: { readonly run: ChatRow }) {
  const { text, formatWhen } = useI18n();
  // Null while the outcome is not known; the row then shows without a badge.
  const badge = useRunBadge(run.value.active_session_id);
  return (
    <li className="relative flex items-center gap-space-12 px-space-14 py-space-10 text-small has-focus-visible:outline-(length:--spacing-space-2) has-focus-visible:outline-focus-ring has-focus-visible:-outline-offset-2 hover:bg-raised">
      <span className="flex min-w-0 flex-1 flex-col">
        <NavLink
          href={chatHash(run.id)}
          track="shell.open.chat"
          className="wrap-anywhere font-semibold outline-none after:absolute after:inset-0"
        >
          {formatWhen(new Date(slotOf(run)), new Date())}
        </NavLink>
        {run.value.ran_late && (
          <span className="text-caption text-secondary">{text("skills.runs.late")}</span>
        )}
      </span>
      {badge && <StatusBadge label={text(badge.key)} tone={badge.tone} />}
    </li>
  );
}
