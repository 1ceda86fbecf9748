import type { Attachment } from "@mivo/shared/records/attachment";
import type { ArrivingFile } from "@mivo/shared/records/draft";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useEffect, useMemo } from "react";
import { bridgeOf, featureOff } from "../../device/bridge";
import { endOfPage, PAGE_ID } from "../../device/page-life";
import { useStore } from "../../hooks/use-store";
import { classifyDroppedItem, pickFolder } from "../../runtime/folders";
import { currentRuntime } from "../../stores/current-runtime";
import { type DraftFiles, withArrived, withoutAttached } from "../../stores/draft";
import {
  currentDraft,
  editDraft,
  isDraftOf,
  setDraftArriving,
  useDraftArriving,
  useDraftAttachments,
} from "../../stores/drafts";
import { onAppDataReset, onRecordGone } from "../../stores/lifecycle";
import { attachmentPreviews } from "../../stores/preview-cache";
import { dismissToastsByTitle, showErrorToast } from "../../ui/toasts";
import { inChosenOrder } from "./chosen-order";
import { createAttachmentUploader, supportsAttachmentUpload, takeArrived } from "./chunked-upload";
import { directAttachmentTransport } from "./direct-transport";
import { makeImageThumbnail } from "./images";
import { createUploadQueue, refusalOf, type Upload, type UploadQueue } from "./upload-queue";

// Files go on arriving while the person looks at another chat, so a queue belongs to its draft and to no view.

const queues = new Map<string, UploadQueue>();

onAppDataReset(() => {
  const all = [...queues.values()];
  // What does not arrive any more stays noted with its draft.
  queues.clear();
  for (const queue of all) queue.clear();
});

onRecordGone((table, id) => {
  for (const [draftId, queue] of [...queues]) {
    if (!isDraftOf(draftId, table, id)) continue;
    queues.delete(draftId);
    queue.clear();
  }
});

/** Changes what is attached and what is still to come in one step: no page finds a file in both places. */
function changeFiles(draftId: string, change: (files: DraftFiles) => DraftFiles): void {
  const draft = currentDraft(draftId);
  const { attachments, arriving } = change(draft);
  editDraft(draftId, { ...draft, attachments, arriving });
}

function queueOf(draftId: string): UploadQueue {
  const known = queues.get(draftId);
  if (known) return known;
  const queue = createUploadQueue({
    attached: () => currentDraft(draftId).attachments,
    attach(id, item, preview) {
      const { uploaded } = item;
      if (uploaded && preview !== null) attachmentPreviews.set(uploaded.attachment_id, preview);
      changeFiles(draftId, (files) => withArrived(files, item, id));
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

/** Files that nobody brings any more. */
const lostFiles = createExternalStore<ReadonlySet<string>>(new Set());
const followedFiles = new Set<string>();

/** Waits for the end of the page that brings the file, which may yet have arrived whole. */
async function follow(draftId: string, { id, name, page }: ArrivingFile): Promise<void> {
  if (followedFiles.has(id)) return;
  followedFiles.add(id);
  // What this page brings stands in its queues.
  if (page !== PAGE_ID) await endOfPage(page);
  const arrived = await takeArrived(draftId, id);
  if (!currentDraft(draftId).arriving.some((file) => file.id === id)) return;
  if (!arrived) return lostFiles.set(new Set([...lostFiles.getSnapshot(), id]));
  const { id: attachment_id, kind, media_type } = arrived;
  const uploaded = { kind, attachment_id, media_type };
  changeFiles(draftId, (files) => withArrived(files, { kind: "file", target: name, uploaded }, id));
}

const othersFiles = (draftId: string): readonly ArrivingFile[] => {
  const own = queueOf(draftId).uploads.getSnapshot();
  return currentDraft(draftId).arriving.filter(({ id }) => !own.some((upload) => upload.id === id));
};

/** Those that another page brings, or that nobody does any more. */
const othersUploads = (draftId: string): readonly Upload[] =>
  othersFiles(draftId).map(({ id, name }) => ({
    id,
    file: new File([], name),
    state: lostFiles.getSnapshot().has(id) ? { refused: "lost" } : "waiting",
  }));

const isLost = (upload: Upload): boolean => refusalOf(upload) === "lost";

type Place = Pick<ArrivingFile, "id" | "before">;

const placeOf = (draftId: string, uploadId: string): Place =>
  currentDraft(draftId).arriving.find(({ id }) => id === uploadId) ?? { id: uploadId };

/** Notes the files with their draft, since a page that is lost takes them along, and brings them. */
function bring(draftId: string, files: readonly File[], replaced?: Place): void {
  const { arriving } = currentDraft(draftId);
  const uploads = files.map((file) => ({ id: crypto.randomUUID(), file }));
  const { before } = replaced ?? {};
  const added = uploads.map(({ id, file: { name } }) => ({ id, name, page: PAGE_ID, before }));
  const turn = arriving.findIndex(({ id }) => id === replaced?.id);
  const place = turn === -1 ? arriving.length : turn;
  const queue = queueOf(draftId);
  if (replaced) queue.remove(replaced.id);
  queue.add(uploads);
  setDraftArriving(draftId, [...arriving.slice(0, place), ...added, ...arriving.slice(place + 1)]);
}

function forget(draftId: string, uploadId: string): void {
  queueOf(draftId).remove(uploadId);
  const { arriving } = currentDraft(draftId);
  setDraftArriving(
    draftId,
    arriving.filter(({ id }) => id !== uploadId),
  );
}

/** Brings files into a draft. One that was lost on its way comes again under its name. */
export function attachFiles(draftId: string, files: readonly File[]): void {
  const added = files.filter((file) => {
    const lost = othersUploads(draftId).find((upload) => isLost(upload) && upload.file.name === file.name);
    if (lost) bring(draftId, [file], placeOf(draftId, lost.id));
    return !lost;
  });
  if (added.length > 0) bring(draftId, added);
}

/** Has the files that are on their way into one draft go into another. */
export function moveUploads(fromId: string, toId: string): void {
  for (const { id, file } of queues.get(fromId)?.uploads.getSnapshot() ?? []) {
    const place = placeOf(fromId, id);
    forget(fromId, id);
    bring(toId, [file], place);
  }
}

/** The files on their way into a draft. */
export const uploadsOf = (draftId: string): UploadQueue["uploads"] => queueOf(draftId).uploads;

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
    const item = { kind: "folder", target: folder.path } as const;
    const chosen = { id: crypto.randomUUID(), name: item.target, page: PAGE_ID };
    changeFiles(draftId, ({ attachments, arriving }) =>
      withArrived({ attachments, arriving: [...arriving, chosen] }, item, chosen.id),
    );
  }
}

/** What is attached to a draft or on its way there, and what the person can do about it. */
export interface Attach {
  readonly draftId: string;
  readonly items: readonly Attachment[];
  readonly uploads: readonly Upload[];
  /** Both, as they were chosen. */
  readonly chosen: readonly (Attachment | Upload)[];
  /** The next message waits for files. What is lost may come with a later one. */
  readonly holdsSend: boolean;
  readonly add: (files: readonly File[]) => void;
  readonly remove: (item: Attachment) => void;
  readonly cancelUpload: (id: string) => void;
  readonly retryUpload: (id: string) => void;
  /** Brings other files in its place. */
  readonly replaceUpload: (id: string, files: readonly File[]) => void;
  /** Null where folders cannot be chosen. */
  readonly addFolder: (() => void) | null;
}

export function useAttachmentPicker(draftId: string): Attach {
  const queue = queueOf(draftId);
  const items = useDraftAttachments(draftId);
  const arriving = useDraftArriving(draftId);
  const running = useStore(queue.uploads);
  const lost = useStore(lostFiles);
  // biome-ignore lint/correctness/useExhaustiveDependencies: all that it reads.
  const uploads = useMemo(() => [...othersUploads(draftId), ...running], [draftId, arriving, running, lost]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same.
  useEffect(() => {
    for (const file of othersFiles(draftId)) void follow(draftId, file);
  }, [draftId, arriving, running]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a file that went makes room.
  useEffect(queue.roomMade, [queue, items]);
  const actions = useMemo(
    () => ({
      draftId,
      add: (files: readonly File[]) => attachFiles(draftId, files),
      remove: (item: Attachment) => changeFiles(draftId, (files) => withoutAttached(files, item)),
      cancelUpload: (id: string) => forget(draftId, id),
      retryUpload(id: string) {
        const upload = queue.uploads.getSnapshot().find((one) => one.id === id);
        if (upload) bring(draftId, [upload.file], placeOf(draftId, id));
      },
      replaceUpload: (id: string, files: readonly File[]) => bring(draftId, files, placeOf(draftId, id)),
      addFolder: canChooseFolders() ? () => void attachFolder(draftId) : null,
    }),
    [draftId, queue],
  );
  const holdsSend = !uploads.every(isLost);
  return useMemo(() => {
    const chosen = inChosenOrder(items, uploads, arriving);
    return { ...actions, items, uploads, chosen, holdsSend };
  }, [actions, items, uploads, arriving, holdsSend]);
}
