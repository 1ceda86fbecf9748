import type { Attachment, UploadedReference } from "@mivo/shared/records/attachment";
import { appendSharedDocuments } from "@mivo/shared/runtime/protocol/shared-documents";
import { useEffect, useMemo } from "react";
import { type Draft, mergeAttachments, referencesOf } from "../../stores/draft";
import {
  clearSent,
  currentDraft,
  emptyDraft,
  flushDraft,
  reserveSendKey,
  setDraftAttachments,
  setDraftText,
} from "../../stores/drafts";

/** What one composer does with its draft. The same functions for as long as it shows the same draft. */
export function createDraftActions(id: string) {
  /** What was attached when the message to send was put together. */
  let composed: readonly UploadedReference[] = [];
  return {
    id,
    read: () => currentDraft(id),
    set: (text: string) => setDraftText(id, text),
    setMessage: (text: string, mentions: Draft["mentions"]) => setDraftText(id, text, mentions),
    setAttachments: (attachments: readonly Attachment[]) => setDraftAttachments(id, attachments),

    /** The message to send: the text, and by name what is attached. */
    compose(text: string): string {
      // A message that came back stands there beside the next one, which may have the same files.
      const attachments = mergeAttachments([], currentDraft(id).attachments);
      if (attachments.length < currentDraft(id).attachments.length) setDraftAttachments(id, attachments);
      composed = referencesOf(attachments);
      return appendSharedDocuments(
        text,
        attachments.map(({ target }) => target),
      );
    },

    clear: () => emptyDraft(id),
    clearSent: (message: string, references = composed) => clearSent(id, message, references),
    flush: () => flushDraft(id),
    reserveSendKey: (message: string, key?: string) => reserveSendKey(id, message, key),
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
