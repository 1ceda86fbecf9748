import type { HistoryEvent } from "@mivo/shared/records/chat";
import type { I18n } from "../../i18n/use-i18n";
import { coworkerRoute } from "../../router/hashes";
import { Icon } from "../../ui/icon";
import { HistoryNoteLink } from "../wording/permission-texts";

interface LearningNoticeProps {
  readonly event: HistoryEvent;
  readonly coworkerId: string;
  /** The coworker's name. */
  readonly agent: string;
  readonly text: I18n["text"];
}

/** Tells what the coworker learned from the chat; nothing of the other marks in its history. */
export function LearningNotice({ event, coworkerId, agent, text }: LearningNoticeProps) {
  if (event.kind !== "learned" && event.kind !== "improved_task") return null;
  return (
    <div role="status" className="flex items-center gap-space-8 text-secondary text-small">
      <Icon name="sparkles" size={14} className="shrink-0" />
      {event.kind === "learned" ? (
        <HistoryNoteLink track="shell.open.coworker" href={coworkerRoute(coworkerId, "profile")}>
          {text("chat.learning.learned", { agent, count: event.count })}
        </HistoryNoteLink>
      ) : (
        <HistoryNoteLink track="profile.tabs.tasks" href={coworkerRoute(coworkerId, "tasks")}>
          {text("chat.learning.improvedTask", { agent, task: event.task })}
        </HistoryNoteLink>
      )}
    </div>
  );
}
