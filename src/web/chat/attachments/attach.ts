import type { Attachment } from "@mivo/shared/records/attachment";
import { attachmentTools } from "@mivo/shared/runtime/protocol/tools/attachments";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { parseJson } from "@mivo/shared/values/json";
import { useEffect, useMemo } from "react";
import { z } from "zod";
import { bridgeOf, featureOff } from "../../device/bridge";
import { useStore } from "../../hooks/use-store";
import { classifyDroppedItem, pickFolder } from "../../runtime/folders";
import { currentRuntime } from "../../stores/current-runtime";
import { isSameAttachment, mergeAttachments } from "../../stores/draft";
import {
  currentDraft,
  setDraftArriving,
  setDraftAttachments,
  useDraftArriving,
  useDraftAttachments,
} from "../../stores/drafts";
import { onAppDataReset } from "../../stores/lifecycle";
import { attachmentPreviews } from "../../stores/preview-cache";
import { filesUnderway, useFilesUnderway } from "../../stores/underway";
import { dismissToastsByTitle, showErrorToast } from "../../ui/toasts";
import { createAttachmentUploader, supportsAttachmentUpload } from "./chunked-upload";
import { directAttachmentTransport } from "./direct-transport";
import { makeImageThumbnail } from "./images";
import { createUploadQueue, type Upload, type UploadQueue } from "./upload-queue";

// Files go on arriving while the person looks at another chat, so a queue belongs to its draft and to no view.

const queues = new Map<string, UploadQueue>();

onAppDataReset(() => {
  const all = [...queues.values()];
  // What does not arrive any more stays noted with its draft.
  queues.clear();
  for (const queue of all) queue.clear();
});

/** What goes with the next message, behind the files of one that is on its way. */
const attachedTo = (draftId: string): readonly Attachment[] =>
  currentDraft(draftId).attachments.slice(filesUnderway(draftId));

function setAttached(draftId: string, items: readonly Attachment[]): void {
  const sent = currentDraft(draftId).attachments.slice(0, filesUnderway(draftId));
  setDraftAttachments(draftId, [...sent, ...items]);
}

/** Files go with the message in the order in which they were added, whichever arrived first. */
function attach(draftId: string, item: Attachment, later: readonly Attachment[] = []): void {
  const items = attachedTo(draftId);
  const next = items.findIndex((other) => later.some((one) => isSameAttachment(one, other)));
  const place = next === -1 ? items.length : next;
  setAttached(draftId, mergeAttachments(items.slice(0, place), [item, ...items.slice(place)]));
}

function queueOf(draftId: string): UploadQueue {
  const known = queues.get(draftId);
  if (known) return known;
  const queue = createUploadQueue({
    attached: () => attachedTo(draftId),
    attach(item, preview, later) {
      const { uploaded } = item;
      if (uploaded && preview !== null) attachmentPreviews.set(uploaded.attachment_id, preview);
      attach(draftId, item, later);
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
  noteArriving(draftId, queue);
  return queue;
}

/** The drafts to which pages on this device bring files. */
const OWN_DRAFTS = "mivo.arriving";
const OwnDraftsSchema = z.array(z.string());

const ownDrafts = (): readonly string[] =>
  OwnDraftsSchema.safeParse(parseJson(localStorage.getItem(OWN_DRAFTS) ?? "")).data ?? [];

function noteOwnDraft(draftId: string, isOwn: boolean): void {
  const others = ownDrafts().filter((id) => id !== draftId);
  localStorage.setItem(OWN_DRAFTS, JSON.stringify(isOwn ? [...others, draftId] : others));
}

/** Keeps the names of the files with their draft: a page that is lost takes the files along. */
function noteArriving(draftId: string, queue: UploadQueue): void {
  let noted: readonly string[] = [];
  queue.uploads.subscribe(() => {
    const names = queue.uploads.getSnapshot().map(({ file }) => file.name);
    if (queues.get(draftId) !== queue || structurallyEqual(names, noted)) return;
    const lost = currentDraft(draftId).arriving.filter((name) => !noted.includes(name));
    noted = names;
    const arriving = [...new Set([...lost, ...names])];
    noteOwnDraft(draftId, arriving.length > 0);
    setDraftArriving(draftId, arriving);
  });
}

/** Drafts into which nobody brings the files that are noted with them, such as after a power cut. */
const silentDrafts = createExternalStore<ReadonlySet<string>>(new Set());
const LOOK_MS = 20_000;
/** Whoever has just chosen a file may not have begun to send it. */
const LOOKS_BEFORE_LOST = 3;

/** Asks the Runtime now and then whether files that are not this page's still come. */
function watchOthersUploads(draftId: string): () => void {
  if (ownDrafts().includes(draftId)) return () => {};
  let looks = 0;
  const set = (isSilent: boolean) => {
    const known = silentDrafts.getSnapshot();
    if (known.has(draftId) !== isSilent)
      silentDrafts.set(new Set(isSilent ? [...known, draftId] : [...known].filter((id) => id !== draftId)));
  };
  const timer = setInterval(async () => {
    const reply = await currentRuntime()?.call(attachmentTools.attachment_upload.underway, {
      draft_id: draftId,
    });
    if (!reply?.ok) return;
    looks = reply.data.underway ? 0 : looks + 1;
    set(looks >= LOOKS_BEFORE_LOST);
  }, LOOK_MS);
  return () => {
    clearInterval(timer);
    set(false);
  };
}

/**
 * Those that this page does not bring. The files of an earlier page are lost with it; what is not of this device may still
 * come from where the person has chosen it.
 */
function othersUploads(draftId: string, uploads: readonly Upload[]): readonly Upload[] {
  const names = currentDraft(draftId).arriving.filter(
    (name) => !uploads.some(({ file }) => file.name === name),
  );
  if (names.length === 0) return [];
  const isLost = ownDrafts().includes(draftId) || silentDrafts.getSnapshot().has(draftId);
  const state = isLost ? ({ refused: "lost" } as const) : "waiting";
  return names.map((name, index) => ({ id: -1 - index, file: new File([], name), state }));
}

/** The files on their way into a draft. */
export const uploadsOf = (draftId: string): UploadQueue["uploads"] => queueOf(draftId).uploads;

/** Brings files into a draft. */
export const attachFiles = (draftId: string, files: readonly File[]): void => queueOf(draftId).add(files);

/** Has the files that are on their way into one draft go into another. */
export function moveUploads(fromId: string, toId: string): void {
  const queue = queues.get(fromId);
  const files = queue?.uploads.getSnapshot().map(({ file }) => file) ?? [];
  queue?.clear();
  if (files.length > 0) attachFiles(toId, files);
}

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
    attach(draftId, { kind: "folder", target: folder.path });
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
  const attachments = useDraftAttachments(draftId);
  const sent = useFilesUnderway(draftId);
  const items = useMemo(() => mergeAttachments([], attachments.slice(sent)), [attachments, sent]);
  const arriving = useDraftArriving(draftId);
  const running = useStore(uploadsOf(draftId));
  const silent = useStore(silentDrafts);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the draft says what is arriving.
  const uploads = useMemo(
    () => [...othersUploads(draftId, running), ...running],
    [draftId, arriving, running, silent],
  );
  const hasOthers = uploads.length > running.length;
  useEffect(() => (hasOthers ? watchOthersUploads(draftId) : undefined), [draftId, hasOthers]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a file that went makes room.
  useEffect(queue.roomMade, [queue, items]);
  const actions = useMemo(
    () => ({
      draftId,
      add: queue.add,
      remove: (item: Attachment) =>
        setAttached(
          draftId,
          attachedTo(draftId).filter((other) => !isSameAttachment(item, other)),
        ),
      cancelUpload(id: number) {
        const other = othersUploads(draftId, queue.uploads.getSnapshot()).find((upload) => upload.id === id);
        if (!other) return queue.remove(id);
        const arriving = currentDraft(draftId).arriving.filter((name) => name !== other.file.name);
        if (arriving.length === 0) noteOwnDraft(draftId, false);
        setDraftArriving(draftId, arriving);
      },
      retryUpload: queue.retry,
      addFolder: canChooseFolders() ? () => void attachFolder(draftId) : null,
    }),
    [draftId, queue],
  );
  return useMemo(() => ({ ...actions, items, uploads }), [actions, items, uploads]);
}
