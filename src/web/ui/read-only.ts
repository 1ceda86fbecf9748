import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";

/** Whether the page shows its local copy of the records, with no live Runtime behind it. */
const readOnly = createExternalStore(false);

export const isReadOnly = readOnly.getSnapshot;
export const setReadOnly = readOnly.set;

export function useReadOnly(): boolean {
  return useStore(readOnly);
}
