/*
 * Removes a coworker once the person has confirmed it. `useRemoveCoworker` supplies a menu entry
 * and a dialog; the entry calls `remove`, which opens the question and passes on `removeCoworker`
 * as the work and a move to the coworkers list as the last step. Whoever uses the hook must render
 * `dialog`, or the question has nowhere to appear.
 */
import type { ReactNode } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { COWORKERS_HASH } from "../../router/hashes";
import { navigate } from "../../router/router";
import { confirmLifecycle } from "../../runtime/lifecycle";
import { rereadRecord } from "../../stores/record-tables";
import { findCoworker, getTrainedTasks } from "../../stores/records";
import { useManageFailedDialog } from "../../ui/manage-failed";
import type { MenuEntry } from "../../ui/menu-items";

interface CoworkerRemoval {
  /** Asks the person first. */
  readonly remove: (id: string) => void;
  readonly profileItems: (id: string) => readonly MenuEntry[];
  readonly dialog: ReactNode;
}

/**
 * Passes on the answer of `confirmLifecycle`. True arrives only after the record was reread; after
 * false the table is left alone.
 */
export async function removeCoworker(id: string): Promise<boolean> {
  const isDone = await confirmLifecycle("coworker", "remove", id);
  // Nobody is to be seen in the list who has just been removed.
  if (isDone) await rereadRecord("coworkers", id);
  return isDone;
}

export function useRemoveCoworker(): CoworkerRemoval {
  const { text } = useI18n();
  const { ask, dialog } = useManageFailedDialog();
  const confirm = "coworker.removeMivo.confirm";
  function remove(id: string) {
    // Name and count are read when `remove` is called, not on render, so the question states them
    // as of that moment. An id without a record gives an empty name.
    const agent = findCoworker(id)?.value.name ?? "";
    const count = getTrainedTasks().filter(({ value }) => value.coworker_id === id).length;
    ask({
      title: text("coworker.removeMivo.title", { agent }),
      body: text("coworker.removeMivo.body", { agent, count }),
      confirm: text(confirm),
      confirmTrack: confirm,
      danger: true,
      endsEdits: true,
      run: () => removeCoworker(id),
      done: () => navigate(COWORKERS_HASH),
    });
  }
  return {
    remove,
    profileItems: (id) => [
      { label: text(confirm), track: confirm, icon: "x", tone: "danger", onSelect: () => remove(id) },
    ],
    dialog,
  };
}
