/*
 * Finds one pair of similar tasks at a time and offers three answers: keep the first, keep the
 * second, or keep both. Keeping one removes the other through removeTask, while keeping both
 * stores the pair's key, and either answer can bring up the next pair from the same items. Each
 * click also notes where the question stood, so that the keyboard focus has a place to go when the
 * buttons change or vanish.
 */
import { useRef, useState } from "react";
import { featureOff } from "../../device/bridge";
import { useI18n } from "../../i18n/use-i18n";
import { tellPartial } from "../../runtime/lifecycle";
import { useProjects } from "../../stores/records";
import { Button } from "../../ui/button";
import { focusableElements } from "../../ui/focus";
import { useKeptFocus } from "../../ui/kept-focus";
import type { TaskItem } from "../coworker-tasks";
import { findDuplicateTasks, keptBothKey, keptBothPairs, rememberKeptBoth } from "../duplicates";
import { removeTask } from "./remove-task";

/** Asks which of two tasks the coworker shall keep that look like the same one. */
export function DuplicateTaskDialog({ items }: { readonly items: readonly TaskItem[] }) {
  const { text } = useI18n();
  const projects = useProjects();
  // Pairs the person chose to keep; a new value from rememberKeptBoth renders again and lets the
  // search pass over them.
  const [keptBoth, setKeptBoth] = useState(keptBothPairs);
  const [isRemoving, setRemoving] = useState(false);
  const pair = featureOff("skills") ? null : findDuplicateTasks(items, keptBoth);
  /** Where the question stands, once the person has answered it: the keyboard goes on there. */
  const answeredIn = useRef<HTMLElement | null>(null);
  // The key follows the pair, so it changes when another pair takes over and is null when none is
  // left. The callback uses the noted place once and then forgets it.
  useKeptFocus(pair && keptBothKey(pair[0].id, pair[1].id), () => {
    const [next] = focusableElements(answeredIn.current);
    answeredIn.current = null;
    return next;
  });
  // Runs in the capture phase, before the button's own handler can change the pair. It notes the
  // parent because the fieldset itself is gone once no pair is left.
  const noteAnswer = ({ currentTarget }: { readonly currentTarget: HTMLElement }) => {
    answeredIn.current = currentTarget.parentElement;
  };
  if (!pair) return null;
  const [first, second] = pair;

  // Takes the id of the task to drop, not of the one kept. The buttons stay disabled meanwhile, so
  // a second answer cannot start another removal.
  async function remove(id: string) {
    setRemoving(true);
    const isGone = await removeTask(id);
    setRemoving(false);
    // The retry goes through this function again and so disables the buttons again.
    if (!isGone) tellPartial(id, () => void remove(id));
  }
  // Names what tells the two tasks apart. In the same project both buttons show task names; with
  // project_id null on one and a project on the other, one button says all projects and the other
  // names its project.
  function keepLabel({ name, task }: TaskItem): string {
    if (first.task.project_id === second.task.project_id)
      return text("skills.duplicate.keep", { task: name });
    if (task.project_id === null) return text("skills.duplicate.keepAllProjects");
    // A project that is not in the list has no name to show, so the label falls back to the task's
    // name.
    const project = projects.find(({ id }) => id === task.project_id)?.value.name;
    return project === undefined
      ? text("skills.duplicate.keep", { task: name })
      : text("skills.duplicate.keepProject", { project });
  }
  const title = text("skills.duplicate.title", { first: first.name, second: second.name });
  return (
    <fieldset
      onClickCapture={noteAnswer}
      className="flex min-w-0 flex-col gap-space-12 rounded-lg border border-subtle bg-raised p-space-14 text-small"
    >
      <legend className="sr-only">{title}</legend>
      <p aria-hidden="true" className="wrap-anywhere text-pretty">
        {title}
      </p>
      <div className="flex flex-wrap gap-space-8">
        {[
          { kept: first, other: second },
          { kept: second, other: first },
        ].map(({ kept, other }) => (
          <Button
            key={kept.id}
            variant="secondary"
            size="sm"
            track="skills.duplicate.keep"
            disabled={isRemoving}
            onClick={() => void remove(other.id)}
          >
            {keepLabel(kept)}
          </Button>
        ))}
        <Button
          variant="ghost"
          size="sm"
          track="skills.duplicate.keepBoth"
          disabled={isRemoving}
          onClick={() => setKeptBoth(rememberKeptBoth(keptBothKey(first.id, second.id)))}
        >
          {text("skills.duplicate.keepBoth")}
        </Button>
      </div>
    </fieldset>
  );
}
