import { chatDraftKey } from "@mivo/shared/records/draft";
import { createContext, useContext } from "react";
import type { RowEditing } from "../../actions/pin-rename";

// What a row shows besides its model. Contexts carry it, so that it changes without the lists being made anew.

/** The composers in which something stands. */
export const FilledDrafts = createContext<ReadonlySet<string>>(new Set());

export const useHasDraft = (chatId: string | null): boolean => {
  const filled = useContext(FilledDrafts);
  return chatId !== null && filled.has(chatDraftKey(chatId));
};

interface EditedRow extends RowEditing {
  readonly chatId: string;
}

/** The one row whose title the person types. */
export const EditedRowContext = createContext<EditedRow | null>(null);

export const useRowEditing = (chatId: string | null): RowEditing | null => {
  const edited = useContext(EditedRowContext);
  return edited?.chatId === chatId ? edited : null;
};
