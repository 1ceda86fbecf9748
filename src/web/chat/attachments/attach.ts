import type { Attachment } from "@mivo/shared/records/attachment";
import { useMemo } from "react";
import { bridgeOf, featureOff } from "../../device/bridge";
import { useStore } from "../../hooks/use-store";
import { classifyDroppedItem, pickFolder } from "../../runtime/folders";
import { currentRuntime } from "../../stores/current-runtime";
import {
  addDraftAttachments,
  currentDraft,
  setDraftAttachments,
  useDraftAttachments,
} from "../../stores/drafts";
import { onAppDataReset } from "../../stores/lifecycle";
import { attachmentPreviews } from "../../stores/preview-cache";
import { dismissToastsByTitle, showErrorToast } from "../../ui/toasts";
import { createAttachmentUploader, supportsAttachmentUpload } from "./chunked-upload";
import { directAttachmentTransport } from "./direct-transport";
import { makeImageThumbnail } from "./images";
import { createUploadQueue, type Upload, type UploadQueue } from "./upload-queue";

// Files go on arriving while the person looks at another chat, so a queue belongs to its draft and to no view.

const queues = new Map<string, UploadQueue>();

onAppDataReset(() => {
  for (const queue of queues.values()) queue.clear();
  queues.clear();
});

function queueOf(draftId: string): UploadQueue {
  const known = queues.get(draftId);
  if (known) return known;
  const queue = createUploadQueue({
    attached: () => currentDraft(draftId).attachments,
    attach(item, preview) {
      const { uploaded } = item;
      if (uploaded && preview !== null) attachmentPreviews.set(uploaded.attachment_id, preview);
      addDraftAttachments(draftId, [item]);
    },
    async transport() {
      const runtime = currentRuntime();
      // While there is none, the upload waits for it.
      const isDirect = runtime !== null && !(await supportsAttachmentUpload(runtime));
      return isDirect ? directAttachmentTransport : createAttachmentUploader(draftId);
    },
    localItem,
    thumbnail: makeImageThumbnail,
  });
  queues.set(draftId, queue);
  return queue;
}

/** The files on their way into a draft. */
export const uploadsOf = (draftId: string): UploadQueue["uploads"] => queueOf(draftId).uploads;

/** Brings files into a draft. */
export const attachFiles = (draftId: string, files: readonly File[]): void => queueOf(draftId).add(files);

/** Whether the person's own folders can be chosen here. */
const canChooseFolders = (): boolean => bridgeOf()?.pickFolder !== undefined && !featureOff("nativePicker");

async function localItem(file: File): Promise<Attachment | null> {
  const item = canChooseFolders() ? await classifyDroppedItem(file) : null;
  return item?.ok ? { kind: item.kind, target: item.path } : null;
}

const FAILED_TITLE = "composer.attach.failedTitle";

async function attachFolder(draftId: string): Promise<void> {
  const folder = await pickFolder();
  if (!folder.ok) {
    const detail = folder.error === "unreadable" ? "composer.attach.unreadable" : "composer.attach.failed";
    showErrorToast({ key: FAILED_TITLE }, { detail: { key: detail } });
  } else if (folder.path !== null) {
    dismissToastsByTitle(FAILED_TITLE);
    addDraftAttachments(draftId, [{ kind: "folder", target: folder.path }]);
  }
}

/** What is attached to a draft or on its way there, and what the person can do about it. */
export interface Attach {
  readonly draftId: string;
  readonly items: readonly Attachment[];
  readonly uploads: readonly Upload[];
  readonly add: (files: readonly File[]) => void;
  readonly remove: (item: Attachment) => void;
  readonly cancelUpload: (id: number) => void;
  readonly retryUpload: (id: number) => void;
  /** Null where folders cannot be chosen. */
  readonly addFolder: (() => void) | null;
}

export function useAttachmentPicker(draftId: string): Attach {
  const queue = queueOf(draftId);
  const items = useDraftAttachments(draftId);
  const uploads = useStore(uploadsOf(draftId));
  const actions = useMemo(
    () => ({
      draftId,
      add: queue.add,
      remove(item: Attachment) {
        const { attachments } = currentDraft(draftId);
        setDraftAttachments(
          draftId,
          attachments.filter((other) => other !== item),
        );
        queue.roomMade();
      },
      cancelUpload: queue.remove,
      retryUpload: queue.retry,
      addFolder: canChooseFolders() ? () => void attachFolder(draftId) : null,
    }),
    [draftId, queue],
  );
  return useMemo(() => ({ ...actions, items, uploads }), [actions, items, uploads]);
}
