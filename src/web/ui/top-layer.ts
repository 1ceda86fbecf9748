import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useLayoutEffect, useState } from "react";
import { useStore } from "../hooks/use-store";

/** The modal dialogs on screen, the topmost last. */
const openDialogs = createExternalStore<readonly HTMLDialogElement[]>([]);

/** Hears of each dialog that opens or ends. */
export const subscribeDialogs = openDialogs.subscribe;

/** Notes that a dialog opened, until the returned function is called. */
export function noteOpenDialog(dialog: HTMLDialogElement): () => void {
  openDialogs.set([...openDialogs.getSnapshot(), dialog]);
  return () => openDialogs.set(openDialogs.getSnapshot().filter((other) => other !== dialog));
}

/** Has the topmost dialog end as by Escape; false where none is open. */
export function cancelTopDialog(): boolean {
  const dialog = openDialogs.getSnapshot().at(-1);
  dialog?.dispatchEvent(new Event("cancel", { cancelable: true }));
  return dialog !== undefined;
}

export const useTopDialog = (): HTMLDialogElement | undefined => useStore(openDialogs).at(-1);

/** Whether a modal dialog keeps the person from everything else. */
export const useHasOpenDialog = (): boolean => useStore(openDialogs).length > 0;

/**
 * An element for a portal whose content stays usable whatever dialog opens. What stands outside an open dialog can be
 * neither pressed nor read out, so the element moves into the topmost one.
 */
export function useTopLayer(className: string): HTMLElement {
  const [layer] = useState(() => {
    const element = document.createElement("div");
    element.popover = "manual";
    element.dataset.topLayer = "";
    element.className = className;
    return element;
  });
  useLayoutEffect(() => {
    const place = () => {
      (openDialogs.getSnapshot().at(-1) ?? document.body).append(layer);
      layer.showPopover();
    };
    place();
    const stopFollowing = openDialogs.subscribe(place);
    return () => {
      stopFollowing();
      layer.remove();
    };
  }, [layer]);
  return layer;
}
