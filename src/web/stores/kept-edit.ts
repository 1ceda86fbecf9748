import { noteDraftKey } from "@mivo/shared/records/draft";
import { isEmptyDraft } from "./draft";
import { clearDraft, currentDraft, draftsLoaded, editDraft } from "./drafts";

/** An edit of a note that is not saved yet. */
export interface KeptEdit {
  readonly text: string;
  /** That of the file which the edit began with; null where it was not kept. */
  readonly version: string | null;
}

export const keepEdit = (view: string, { text, version }: KeptEdit): void =>
  editDraft(noteDraftKey(view), { text, edited: version });

export function forgetEdit(view: string): void {
  if (!isEmptyDraft(currentDraft(noteDraftKey(view)))) clearDraft(noteDraftKey(view));
}

/** What an earlier page left of the edit. */
export async function keptEdit(view: string): Promise<KeptEdit | null> {
  if (!(await draftsLoaded())) return null;
  const draft = currentDraft(noteDraftKey(view));
  return isEmptyDraft(draft) ? null : { text: draft.text, version: draft.edited };
}
