import type { HardLimit } from "@mivo/shared/records/hard-limit";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";
import { onAppDataReset } from "../stores/lifecycle";
import { limitModeFromText } from "./mode-from-text";

/** The limit whose text the person changes, or the place of a new one. */
const editedStore = createExternalStore<string | null>(null);

/** The words in the editors, which wait there while the person looks at something else. */
const words = new Map<string, string>();

onAppDataReset(() => {
  editedStore.set(null);
  words.clear();
});

export const useEditedLimit = (): string | null => useStore(editedStore);
export const editLimit = editedStore.set;

export const wordsOfLimit = (id: string): string | undefined => words.get(id);
export const keepWordsOfLimit = (id: string, text: string): void => void words.set(id, text);

/** The words are saved, or given up. */
export function endLimitEdit(id: string): void {
  words.delete(id);
  if (editedStore.getSnapshot() === id) editLimit(null);
}

/** A limit with another text. It goes on as it was, unless the new words say otherwise. */
export function withText({ text: before, mode }: HardLimit, text: string): Pick<HardLimit, "text" | "mode"> {
  const wanted = limitModeFromText(text);
  return { text, mode: wanted === limitModeFromText(before) ? mode : wanted };
}
