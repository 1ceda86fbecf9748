import { isEmptyDraft } from "./draft";
import { clearDraft, currentDraft, draftsLoaded, editDraft, editDrafts } from "./drafts";

/** An edit of a note that is not saved yet. */
export interface KeptEdit {
  readonly text: string;
  /** That of the file which the edit began with; null where it was not kept. */
  readonly version: string | null;
}

export const keepEdit = (draftId: string, { text, version }: KeptEdit): void =>
  editDraft(draftId, { text, edited: version });

export function forgetEdit(draftId: string): void {
  if (!isEmptyDraft(currentDraft(draftId))) clearDraft(draftId);
}

/** What an earlier page left of the edit, also where an earlier version kept it under another id. */
export async function keptEdit(draftId: string, earlierId: string): Promise<KeptEdit | null> {
  if (!(await draftsLoaded())) return null;
  const [draft, earlier] = [currentDraft(draftId), currentDraft(earlierId)];
  if (!isEmptyDraft(draft)) return { text: draft.text, version: draft.edited };
  if (isEmptyDraft(earlier)) return null;
  editDrafts([
    [draftId, earlier],
    [earlierId, draft],
  ]);
  return { text: earlier.text, version: earlier.edited };
}
