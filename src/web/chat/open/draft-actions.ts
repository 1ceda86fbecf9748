import type { Attachment } from "@mivo/shared/records/attachment";
import { useEffect, useMemo } from "react";
import type { Draft } from "../../stores/draft";
import { currentDraft, flushDraft, setDraftAttachments, setDraftText } from "../../stores/drafts";

/** What one composer does with its draft. The same functions for as long as it shows the same draft. */
export function createDraftActions(id: string) {
  return {
    id,
    read: () => currentDraft(id),
    set: (text: string) => setDraftText(id, text),
    setMessage: (text: string, mentions: Draft["mentions"]) => setDraftText(id, text, mentions),
    setAttachments: (attachments: readonly Attachment[]) => setDraftAttachments(id, attachments),
    flush: () => flushDraft(id),
  };
}

export type DraftActions = ReturnType<typeof createDraftActions>;

/** What a view does with its draft, without being drawn again while the person types. It is saved when they turn away. */
export function useDraftActions(id: string): DraftActions {
  const actions = useMemo(() => createDraftActions(id), [id]);
  useEffect(() => saveWhenLeft(actions.flush), [actions]);
  return actions;
}

/** Saves when the window loses the focus or is hidden, and when the composer goes. */
function saveWhenLeft(flush: () => void): () => void {
  const flushHidden = () => {
    if (document.visibilityState === "hidden") flush();
  };
  window.addEventListener("blur", flush);
  window.addEventListener("pagehide", flush);
  document.addEventListener("visibilitychange", flushHidden);
  document.addEventListener("freeze", flush);
  return () => {
    window.removeEventListener("blur", flush);
    window.removeEventListener("pagehide", flush);
    document.removeEventListener("visibilitychange", flushHidden);
    document.removeEventListener("freeze", flush);
    flush();
  };
}
