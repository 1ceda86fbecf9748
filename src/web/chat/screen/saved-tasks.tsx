import type { HistoryEvent } from "@mivo/shared/records/chat";
import { Fragment, type ReactNode, useMemo } from "react";
import { useStableCallback } from "../../hooks/stable-callback";
import { useI18n } from "../../i18n/use-i18n";
import { useTaskRemoval } from "../../tasks/views/remove-task";
import { SavedTaskCard } from "../../tasks/views/saved-task-card";
import { useOpenChat } from "../open/open-chat";
import { useChatTasks } from "../panel/chat-panel";
import { LearningNotice } from "../transcript/learning-notice";
import type { TranscriptModel } from "../transcript/model/model";
import { insertSavedTasks } from "../transcript/model/saved-items";
import type { SlotViews } from "./proposals/place";

interface SavedTasks {
  /** The chat's transcript with the places of the tasks that were saved there. */
  readonly model: TranscriptModel;
  /** What stands at these places, by the task's id. */
  readonly cards: ReadonlyMap<string, ReactNode>;
  /** The same for tasks whose place is between turns, together with what else is there. */
  readonly slots: SlotViews;
  readonly dialog: ReactNode;
  /** What the coworker's tasks are called, by their skills. */
  readonly taskNames: ReadonlyMap<string, string>;
}

const NOTHING_SAVED: readonly [] = [];

const tellsOfLearning = ({ kind }: HistoryEvent): boolean => kind === "learned" || kind === "improved_task";

/** Tells in the open chat of the tasks that its coworker has learned there, and of what else it learned from it. */
export function useSavedTasks(otherSlots: SlotViews): SavedTasks {
  const { text } = useI18n();
  const { chat, source, model } = useOpenChat();
  const { agent, events, segments } = source;
  const items = useChatTasks();
  const removal = useTaskRemoval(agent);
  const remove = useStableCallback(removal.ask);
  const saved = chat?.saved_tasks ?? NOTHING_SAVED;
  const cards = useMemo(
    () =>
      new Map(
        items
          .filter(({ id }) => saved.some(({ task_id }) => task_id === id))
          .map((item) => [
            item.id,
            <SavedTaskCard key={item.id} item={item} agent={agent} onRemove={() => remove(item)} />,
          ]),
      ),
    [items, saved, agent, remove],
  );
  const placed = useMemo(() => {
    if (!chat) return null;
    const saved_tasks = chat.saved_tasks.filter(({ task_id }) => cards.has(task_id));
    const history_events = chat.history_events.filter(tellsOfLearning);
    if (saved_tasks.length + history_events.length === 0) return null;
    return insertSavedTasks(model, { ...chat, saved_tasks, history_events }, events, segments);
  }, [chat, cards, model, events, segments]);
  const before = placed?.before;
  const slots = useMemo(() => {
    if (!before || before.size === 0) return otherSlots;
    const all = new Map(otherSlots);
    for (const [index, markers] of before) {
      // Nothing is drawn before the first turn.
      const slot = Math.max(index, 1);
      all.set(
        slot,
        <>
          {all.get(slot)}
          {markers.map((marker) =>
            marker.type === "savedTask" ? (
              <Fragment key={marker.key}>{cards.get(marker.taskId)}</Fragment>
            ) : (
              <LearningNotice
                key={marker.key}
                event={marker.event}
                coworkerId={marker.coworkerId}
                agent={agent}
                text={text}
              />
            ),
          )}
        </>,
      );
    }
    return all;
  }, [before, cards, otherSlots, agent, text]);
  const taskNames = useMemo(() => new Map(items.map(({ task, name }) => [task.skill, name])), [items]);
  return { taskNames, model: placed?.model ?? model, cards, slots, dialog: removal.dialog };
}
