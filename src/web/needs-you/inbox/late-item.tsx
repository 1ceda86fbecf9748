/*
 * Draws the card for a scheduled task that is late. The item brings ids, with which the coworker
 * and the trained task are looked up in the stores; from these come the text on what blocks the
 * schedule and the state of its folder. Either may add a note to the card, while the link to the
 * task is there in every case.
 */
import { PromptCard } from "../../chat/transcript/permission/prompt";
import type { I18n } from "../../i18n/use-i18n";
import { trainedTaskHash } from "../../router/hashes";
import { useCoworkers, useTrainedTasks } from "../../stores/records";
import { useScheduleBlockedText } from "../../tasks/views/blocked-text";
import { ScheduleFolderErrorNote, useScheduleFolder } from "../../tasks/views/folder-note";
import { LINK_BUTTON_CLASSES } from "../../ui/button";
import { AlertLine } from "../../ui/dialog";
import { NavLink } from "../../ui/nav-link";
import type { LateTask } from "../waiting";
import { ItemMeta } from "./item-meta";

interface LateItemProps {
  readonly item: LateTask;
  readonly i18n: I18n;
  readonly moment: Date;
}

/** Why a scheduled task could not begin, as far as that is known, and what helps. */
export function LateItem({ item, i18n, moment }: LateItemProps) {
  const { text } = i18n;
  const { agent, project, task, taskId, coworkerId, projectId, at } = item;
  // Undefined when no coworker has this id; the next line then falls back to the item's agent name
  // and no engine.
  const coworker = useCoworkers().find(({ id }) => id === coworkerId)?.value;
  const blocked = useScheduleBlockedText(coworker ?? { name: agent, engine: null });
  const schedules = useTrainedTasks().find(({ id }) => id === taskId)?.value.schedules ?? [];
  // Only a run outside projects takes a folder from the schedules, and the first one set wins:
  // folders undefined, "a", "b" give "a".
  const own = projectId === null ? schedules.find(({ folder }) => folder !== undefined)?.folder : undefined;
  const folder = useScheduleFolder(taskId, projectId, own);
  return (
    <PromptCard
      meta={
        <ItemMeta agent={agent} i18n={i18n} moment={moment} at={at}>
          {[agent, project].filter((name) => name !== "").join(" · ")}
        </ItemMeta>
      }
    >
      <p className="text-pretty">{text("needsYou.late.body", { task })}</p>
      {blocked !== null && <AlertLine>{blocked}</AlertLine>}
      <ScheduleFolderErrorNote {...folder} />
      <NavLink
        href={trainedTaskHash(coworkerId, taskId)}
        track="shell.open.task"
        className={`self-start ${LINK_BUTTON_CLASSES}`}
      >
        {text("needsYou.late.open")}
      </NavLink>
    </PromptCard>
  );
}
