import { useSyncExternalStore } from "react";

function isWriting(): boolean {
  const { activeElement: field } = document;
  const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement;
  return isField && field.selectionStart !== null && field.value !== "";
}

/** Not when the focus changes: a dialog would then open under the button that the person is pressing. */
const EVENTS = ["keyup", "click"] as const;

function onWriting(listener: () => void): () => void {
  for (const event of EVENTS) document.addEventListener(event, listener);
  return () => {
    for (const event of EVENTS) document.removeEventListener(event, listener);
  };
}

/** Whether the person is in the middle of a text. What opens unasked has to wait, or it would take the next words. */
export const useIsWriting = (): boolean => useSyncExternalStore(onWriting, isWriting);
