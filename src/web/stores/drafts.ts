import type { Attachment } from "@mivo/shared/records/attachment";
import { type ArrivingFile, chatDraftKey, isNoteDraftOf, sentDraftOf } from "@mivo/shared/records/draft";
import { isOwnedBy, type RecordOwner } from "@mivo/shared/records/owner-scope";
import type { OwnerRecordStore } from "@mivo/shared/records/owner-store";
import type { WriteResult } from "@mivo/shared/records/owner-writes";
import type { Table } from "@mivo/shared/records/tables";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { joinStops } from "@mivo/shared/stores/join-stops";
import { structurallyEqual } from "@mivo/shared/values/equality";
import { useCallback, useSyncExternalStore } from "react";
import {
  type Draft,
  draftOfRecord,
  draftWithKept,
  EMPTY_DRAFT,
  isEmptyDraft,
  isFilled,
  joinDrafts,
  type KeptDraft,
  keptDraft,
  recordOfDraft,
  referencesOf,
  sameDraft,
  withKept,
  withoutLoneKey,
} from "./draft";
import { createKeyedStore } from "./keyed-store";
import { onAppDataReset, onRecordGone } from "./lifecycle";
import { subscribeLoadedTables, tablesLoaded } from "./loaded";
import { memoizeByObject } from "./memo";
import { attachmentPreviews } from "./preview-cache";
import { forgetRecord } from "./record-reads";
import { onRecordsToolsChange, ownerRecordStore, recordsOwner } from "./record-session";
import { runRecordWrite } from "./record-write";
import { draftsStore, fitsRecordSize, getDrafts, putCachedRecords } from "./records";

// What stands unsent in the composers. The Runtime keeps it; only what it has not taken yet is kept here.

export const newChatDraftKey = (projectId: string, coworkerId: string): string =>
  `new:${projectId}:${coworkerId}`;
export const personalDraftKey = (coworkerId: string): string => `personal:${coworkerId}`;

/** Between two saves of a draft, however steadily the person types. The first word after a pause is saved at once. */
const SAVE_GAP_MS = 250;

/** A save that takes longer may never end. */
const SLOW_SAVE_MS = 1000;

const edits = createKeyedStore<Draft>();
const saveTimers = new Map<string, ReturnType<typeof setTimeout>>();
/** What the latest save of a draft writes. */
const saving = new Map<string, Draft>();
/** The end of each draft's writes, which run one after another. */
const writes = new Map<string, Promise<boolean>>();
/** What the write that runs writes of each. */
const writing = new Map<string, Draft>();
/** Whether the Runtime takes what is to be saved. */
const savable = createExternalStore(true);
/** Drafts edited before it was known what is stored of them. */
const deferred = new Set<string>();
/** What a page before this one had not saved yet; it waits here until it is known what is stored. */
const kept = createKeyedStore<readonly KeptDraft[]>();
/** Words that could not be saved before their account was left; they wait here until it is back. */
let leftBehind: { readonly owner: RecordOwner; readonly id: string; readonly draft: Draft }[] = [];
const loadWaiters: ((isLoaded: boolean) => void)[] = [];
/** Grows when the account's data goes; what was begun before must not write for the next account. */
let epoch = 0;

// Reading

const draftsById = memoizeByObject(
  (records: ReturnType<typeof getDrafts>): ReadonlyMap<string, Draft> =>
    new Map(records.map(({ id, value }) => [id, draftOfRecord(value)])),
);

const storedDraft = (id: string): Draft => draftsById(getDrafts()).get(id) ?? EMPTY_DRAFT;

/** The draft as the person sees it. */
export const currentDraft = (id: string): Draft => edits.get(id) ?? storedDraft(id);

const savedDraft = (id: string): Draft => saving.get(id) ?? storedDraft(id);

export const draftIds = (): ReadonlySet<string> =>
  new Set([...edits.getSnapshot().keys(), ...getDrafts().map(({ id }) => id)]);

/** Hears of changes of one draft, or of all. */
export function subscribeDrafts(listener: () => void, id?: string): () => void {
  return joinStops([
    id === undefined ? edits.subscribe(listener) : edits.subscribeTo(id, listener),
    draftsStore.subscribe(listener),
  ]);
}

/** Hears of each change that the person makes to one draft. */
export const onDraftEdit = (id: string, listener: () => void): (() => void) =>
  edits.subscribeTo(id, listener);

function useDraftField<Field extends keyof Draft>(id: string, field: Field): Draft[Field] {
  const subscribe = useCallback((listener: () => void) => subscribeDrafts(listener, id), [id]);
  return useSyncExternalStore(subscribe, () => currentDraft(id)[field]);
}

export const useDraftText = (id: string): string => useDraftField(id, "text");

export const useDraftMentions = (id: string): Draft["mentions"] => useDraftField(id, "mentions");

export const useDraftAttachments = (id: string): readonly Attachment[] => useDraftField(id, "attachments");

export const useDraftArriving = (id: string): Draft["arriving"] => useDraftField(id, "arriving");

/** Something stands in the composer that was to go out, and came back. */
export function useIsUnsent(id: string): boolean {
  const subscribe = useCallback((listener: () => void) => subscribeDrafts(listener, id), [id]);
  return useSyncExternalStore(
    subscribe,
    () => currentDraft(id).sendKey !== null && isFilled(currentDraft(id)),
  );
}

let filledIds: ReadonlySet<string> = new Set();

function getFilledIds(): ReadonlySet<string> {
  const ids = [...draftIds()].filter((id) => isFilled(currentDraft(id))).sort();
  if (!structurallyEqual(ids, [...filledIds])) filledIds = new Set(ids);
  return filledIds;
}

/** The composers in which something stands, in order. */
export const useDraftIds = (): ReadonlySet<string> => useSyncExternalStore(subscribeDrafts, getFilledIds);

// Saving

const writeDraft = (store: OwnerRecordStore, id: string, draft: Draft): Promise<WriteResult> =>
  isEmptyDraft(draft) ? store.delete("drafts", id) : store.put("drafts", id, recordOfDraft(draft));

/** What was moved out of a draft is still to be stored where it went. Until then nothing is written here: a kill would take both. */
const isMoving = (id: string): boolean =>
  [...edits.getSnapshot()].some(
    ([target, { moved }]) => moved?.from === id && !structurallyEqual(storedDraft(target).moved, moved),
  );

/** Writes a draft behind the earlier writes of it. An empty one is deleted. */
export function saveDraft(id: string, draft: Draft): Promise<boolean> {
  saving.set(id, draft);
  const write = writeAfter(writes.get(id), epoch, id, draft);
  writes.set(id, write);
  return write;
}

async function writeAfter(
  earlier: Promise<boolean> | undefined,
  began: number,
  id: string,
  draft: Draft,
): Promise<boolean> {
  await earlier;
  if (began !== epoch) return false;
  const waits = isMoving(id);
  writing.set(id, draft);
  const isSaved = !waits && (await write(id, draft));
  if (began !== epoch) return isSaved;
  writing.delete(id);
  if (waits) saveSoon(id, SAVE_GAP_MS);
  if (saving.get(id) !== draft) return isSaved;
  writes.delete(id);
  // Where something newer overtook the write, the person goes on seeing what they typed.
  if (isSaved && !sameDraft(storedDraft(id), draft)) return true;
  saving.delete(id);
  if (isSaved && sameDraft(currentDraft(id), draft)) edits.set(id, undefined);
  return isSaved;
}

function noteSaving(isSavable: boolean): void {
  if (savable.getSnapshot() !== isSavable) savable.set(isSavable);
}

async function write(id: string, draft: Draft): Promise<boolean> {
  const slow = setTimeout(noteSaving, SLOW_SAVE_MS, false);
  const isSaved = await runRecordWrite(
    "drafts",
    id,
    (store) => writeDraft(store, id, draft),
    (records) => {
      if (records.length === 0) forgetRecord("drafts", id);
      putCachedRecords(records);
    },
    { quiet: true },
  );
  clearTimeout(slow);
  noteSaving(isSaved);
  return isSaved;
}

/** Writes what is not saved yet of the draft. Gives the write that runs, if one does. */
export function flushDraft(id: string): Promise<boolean> | undefined {
  stopSaveTimer(id);
  undeferDraftFlush(id);
  const draft = edits.get(id);
  if (!draft || deferDraftFlush(id)) return writes.get(id);
  if (!sameDraft(draft, savedDraft(id))) return saveDraft(id, draft);
  if (!saving.has(id)) edits.set(id, undefined);
  return writes.get(id);
}

function stopSaveTimer(id: string): void {
  clearTimeout(saveTimers.get(id));
  saveTimers.delete(id);
}

function saveSoon(id: string, wait = 0): void {
  if (saveTimers.has(id) || deferDraftFlush(id)) return;
  const save = () => {
    saveTimers.delete(id);
    const draft = edits.get(id);
    if (!draft || sameDraft(draft, savedDraft(id)) || !fitsRecordSize(draft, 0)) return;
    // A slow Runtime gets one write at a time.
    const running = writes.get(id);
    if (running) return void running.then(() => saveSoon(id));
    void flushDraft(id);
    saveSoon(id, SAVE_GAP_MS);
  };
  saveTimers.set(id, setTimeout(save, wait));
}

/** Puts the flush off while it is not known what is stored; false once it is. */
function deferDraftFlush(id: string): boolean {
  if (tablesLoaded(["drafts"])) return false;
  deferred.add(id);
  return true;
}

const undeferDraftFlush = (id: string): boolean => deferred.delete(id);

function onDraftsLoaded(flush: (id: string) => void): void {
  subscribeLoadedTables(() => {
    if (!tablesLoaded(["drafts"])) return;
    bringBackLeftDrafts();
    bringBackKeptDrafts();
    for (const id of [...deferred]) flush(id);
    releaseLoadWaiters(true);
  });
}

function releaseLoadWaiters(isLoaded: boolean): void {
  for (const release of loadWaiters.splice(0)) release(isLoaded);
}

/** Waits until it is known what is stored; false when the account's data went before that. */
export const draftsLoaded = (): Promise<boolean> =>
  new Promise((resolve) => {
    if (tablesLoaded(["drafts"])) resolve(true);
    else loadWaiters.push(resolve);
  });

onDraftsLoaded((id) => {
  const typed = edits.get(id);
  const stored = storedDraft(id);
  // Typed before the stored draft was there to be seen: both are the person's words.
  if (typed && !isEmptyDraft(typed) && !isEmptyDraft(stored)) edits.set(id, joinDrafts(stored, typed));
  void flushDraft(id);
});

// What a lost connection left unsaved.
onRecordsToolsChange(() => {
  if (ownerRecordStore()) for (const id of edits.getSnapshot().keys()) void flushDraft(id);
});

onAppDataReset(() => {
  epoch += 1;
  const owner = recordsOwner();
  for (const [id, draft] of edits.getSnapshot())
    if (owner && !deferred.has(id)) void saveForOwner(owner, id, draft);
  for (const id of [...saveTimers.keys()]) stopSaveTimer(id);
  deferred.clear();
  saving.clear();
  writes.clear();
  writing.clear();
  releaseLoadWaiters(false);
  edits.clear();
  attachmentPreviews.clear();
});

/** The last words typed before the account is left go to that account, past the caches. */
async function saveForOwner(owner: RecordOwner, id: string, draft: Draft): Promise<void> {
  const store = ownerRecordStore();
  const isWritten = saving.get(id) === draft;
  try {
    const isSaved = (await writes.get(id)) ?? true;
    if (isWritten && isSaved) return;
    if (store && (await writeDraft(store, id, draft)).ok) return;
  } catch (error) {
    reportHandledError(error, { site: "drafts.reset" });
  }
  leftBehind.push({ owner, id, draft });
}

function bringBackLeftDrafts(): void {
  const current = recordsOwner();
  if (!current) return;
  const mine = leftBehind.filter(({ owner }) => isOwnedBy(owner, current));
  if (mine.length === 0) return;
  leftBehind = leftBehind.filter((left) => !mine.includes(left));
  for (const { id, draft } of mine) {
    if (edits.get(id)) continue;
    edits.set(id, draft);
    void flushDraft(id);
  }
}

// Editing

export function editDraft(id: string, change: Partial<Draft>): void {
  const { attachments } = currentDraft(id);
  const draft = withoutLoneKey({ ...currentDraft(id), ...change });
  const isUntouched = isEmptyDraft(draft) && !tablesLoaded(["drafts"]);
  edits.set(id, isUntouched ? undefined : draft);
  if (change.attachments) releasePreviews(attachments);
  // Other pages are told at once what is to come.
  if (change.attachments || change.arriving) void flushDraft(id);
  else saveSoon(id);
}

/** Lets go of the previews that no draft needs any more. */
function releasePreviews(attachments: readonly Attachment[]): void {
  const uploads = referencesOf(attachments);
  if (uploads.length === 0) return;
  const held = new Set(
    [...draftIds()].flatMap((id) =>
      referencesOf(currentDraft(id).attachments).map(({ attachment_id }) => attachment_id),
    ),
  );
  for (const { attachment_id } of uploads)
    if (!held.has(attachment_id)) attachmentPreviews.releaseDraft(attachment_id);
}

export const setDraftText = (id: string, text: string, mentions = currentDraft(id).mentions): void =>
  editDraft(id, { text, mentions });

export const setDraftAttachments = (id: string, attachments: readonly Attachment[]): void =>
  editDraft(id, { attachments });

export const setDraftArriving = (id: string, arriving: readonly ArrivingFile[]): void =>
  editDraft(id, { arriving });

/** The answer to a question that the person has begun to give. */
export function setDraftAnswer(id: string, text: string, choice: NonNullable<Draft["choice"]>): void {
  // Where there are words and nothing else, they are the answer.
  const isInWords = choice.options.length === 0 && choice.own === (text !== "");
  const change = { text, choice: isInWords ? null : choice };
  if (!sameDraft(currentDraft(id), { ...currentDraft(id), ...change })) editDraft(id, change);
}

/** Empties the draft, in the Runtime too. */
export function clearDraft(id: string): void {
  const { attachments } = currentDraft(id);
  edits.set(id, EMPTY_DRAFT);
  releasePreviews(attachments);
  void flushDraft(id);
}

/** The same, as the person does it: an edit like others. */
export const emptyDraft = (id: string): void => editDraft(id, EMPTY_DRAFT);

/** Whether the draft is one for a new chat in this project or with this coworker. */
export function draftBelongsTo(id: string, kind: "project" | "coworker", target: string): boolean {
  const [type, first, second] = id.split(":");
  if (type === "personal") return kind === "coworker" && first === target;
  return type === "new" && (kind === "project" ? first : second) === target;
}

/** Whether the draft goes when this record does. */
export function isDraftOf(draftId: string, table: Table, id: string): boolean {
  const place = sentDraftOf(draftId)?.place;
  if (table === "projects") return draftBelongsTo(place ?? draftId, "project", id);
  if (table === "coworkers") return draftBelongsTo(place ?? draftId, "coworker", id);
  if (isNoteDraftOf(draftId, id)) return true;
  return table === "chats" && (draftId === chatDraftKey(id) || place === id);
}

onRecordGone((table, id) => {
  for (const draftId of draftIds()) if (isDraftOf(draftId, table, id)) clearDraft(draftId);
});

// Over a reload

/** A draft stands here twice while a write of it runs: nobody can tell over which text the page will find it. */
export type KeptDrafts = readonly (readonly [id: string, kept: KeptDraft])[];

export const saveAllDrafts = (): Promise<unknown> =>
  Promise.all([...edits.getSnapshot().keys()].map(flushDraft));

/** Saves every draft; gives what is still unsaved when that is done or the deadline is over. */
export async function unsavedDrafts(deadline: Promise<unknown>): Promise<KeptDrafts> {
  await Promise.race([saveAllDrafts(), deadline]);
  return draftsNotSavedYet();
}

/** Hears of each edit, of each draft that was saved, and of whether the Runtime saves any. */
export function onUnsavedDrafts(listener: (isSavable: boolean) => void): () => void {
  const tell = () => listener(savable.getSnapshot());
  // Until the page ends, writes go on without a word about what is stored by now.
  addEventListener("pagehide", tell);
  return joinStops([
    ...[edits, kept, savable].map((store) => store.subscribe(tell)),
    () => removeEventListener("pagehide", tell),
  ]);
}

export function draftsNotSavedYet(): KeptDrafts {
  // Words on their way to another draft stand there after the page is lost, and no more where they were.
  const left = [...edits.getSnapshot().values()].flatMap(({ moved }) =>
    moved && currentDraft(moved.from).text === moved.text ? [moved.from] : [],
  );
  const typed = (id: string) => (left.includes(id) ? EMPTY_DRAFT : (edits.get(id) ?? EMPTY_DRAFT));
  return [...new Set([...kept.getSnapshot().keys(), ...edits.getSnapshot().keys(), ...left])].flatMap((id) =>
    unsavedOf(id, typed(id)).map((unsaved) => [id, unsaved] as const),
  );
}

function unsavedOf(id: string, typed: Draft): readonly KeptDraft[] {
  const earlier = kept.get(id);
  if (earlier)
    return earlier.map((one) => keptDraft(joinDrafts(withKept(EMPTY_DRAFT, one), typed), one.baseline));
  if (deferred.has(id)) return isEmptyDraft(typed) ? [] : [keptDraft(typed, null)];
  // Of the writes that are under way, the next page may find any, also one that has yet to begin.
  return [...new Set([storedDraft(id), writing.get(id) ?? typed, saving.get(id) ?? typed])]
    .filter((stored) => !structurallyEqual(keptDraft(stored, null), keptDraft(typed, null)))
    .map(({ text }) => keptDraft(typed, text));
}

/** Takes over what a page before this one had not saved yet. */
export function keepDrafts(drafts: KeptDrafts): void {
  for (const [id, draft] of drafts) kept.set(id, [...(kept.get(id) ?? []), draft]);
  if (tablesLoaded(["drafts"])) bringBackKeptDrafts();
}

/** A message that was not stored when its page ended: its composer may still have the words, as that is saved only later. */
function withOrigin(id: string, draft: Draft): Draft {
  const place = sentDraftOf(id)?.place;
  if (place === undefined || draft.moved || !isEmptyDraft(storedDraft(id))) return draft;
  const from = place.includes(":") ? place : chatDraftKey(place);
  return kept.get(from) ? draft : { ...draft, moved: { from, text: draft.text } };
}

function bringBackKeptDrafts(): void {
  const found = [...kept.getSnapshot()].map(
    ([id, drafts]) => [id, withOrigin(id, draftWithKept(storedDraft(id), drafts))] as const,
  );
  for (const [id, draft] of found) {
    const typed = edits.get(id);
    deferred.delete(id);
    kept.set(id, undefined);
    edits.set(id, typed && !isEmptyDraft(typed) ? joinDrafts(draft, typed) : draft);
    void flushDraft(id);
  }
}
