/*
 * Shows a suggested note through the project memory's own suggestion component, with accepting
 * allowed.
 */
import { useMemoryChanges } from "../../projects/memory/changes";
import { MemorySuggestionItem } from "../../projects/memory/suggestion";
import type { SuggestedNote } from "../waiting";

/** Nobody looks at the memory here. */
const UNSEEN = { replace: () => {} };

export function NoteItem({ item: { id, suggestion } }: { readonly item: SuggestedNote }) {
  // UNSEEN lives at module level, so the hook gets the same object on each render.
  const changes = useMemoryChanges(suggestion.project_id, UNSEEN);
  return <MemorySuggestionItem id={id} suggestion={suggestion} changes={changes} canAccept />;
}
