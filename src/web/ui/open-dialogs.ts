import { createExternalStore } from "@mivo/shared/stores/external-store";

/** The modal dialogs on screen, the topmost last. Whatever stands outside that one cannot be used. */
export const openDialogs = createExternalStore<readonly HTMLDialogElement[]>([]);

/** Notes that a dialog opened, until the returned function is called. */
export function noteOpenDialog(dialog: HTMLDialogElement): () => void {
  openDialogs.set([...openDialogs.getSnapshot(), dialog]);
  return () => openDialogs.set(openDialogs.getSnapshot().filter((other) => other !== dialog));
}
