import { appRequests } from "@mivo/shared/bridge/requests/app";
import { DraftPartsSchema } from "@mivo/shared/records/draft";
import { appScopeOf, type RecordOwner } from "@mivo/shared/records/owner-scope";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { pause } from "@mivo/shared/values/pause";
import { readableList } from "@mivo/shared/values/readable-list";
import { z } from "zod";
import { askBridge, bridgeOf } from "../device/bridge";
import { useStore } from "../hooks/use-store";
import {
  draftsNotSavedYet,
  type KeptDrafts,
  keepDrafts,
  onUnsavedDrafts,
  unsavedDrafts,
} from "./left-drafts";
import { recordsOwner } from "./record-session";

// What the Runtime has not taken outlives the page, which may be loaded anew at any time, and Mivo itself.

/** Whoever signs in next finds only their own. */
const keptDraftsKey = (owner: RecordOwner) => `mivo.appUpdated.keptText:${appScopeOf(owner)}`;

const KeptDraftSchema = z.object({
  text: z.string(),
  baseline: z.string().nullable(),
  parts: DraftPartsSchema.optional().catch(undefined),
});
const KeptDraftsSchema = readableList(z.tuple([z.string(), KeptDraftSchema]));

/** What is kept in the session ends with Mivo. False where it is too long for that. */
function keepInSession(drafts: KeptDrafts): boolean {
  const owner = recordsOwner();
  if (!owner) return true;
  const key = keptDraftsKey(owner);
  try {
    if (drafts.length > 0) sessionStorage.setItem(key, JSON.stringify(drafts));
    else sessionStorage.removeItem(key);
    return true;
  } catch {
    sessionStorage.removeItem(key);
    return false;
  }
}

/** False while some of what the person wrote is stored nowhere. */
const allKeptStore = createExternalStore(true);
export const useAllKept = (): boolean => useStore(allKeptStore);

/** What the main process keeps of the owner's drafts, as far as is known, and what it is to keep. */
let onDisk: string | null = null;
let wanted: string | null = null;
let keeping: Promise<boolean> | null = null;

/** Has the main process keep the drafts, which are on the disk then; of what changes meanwhile only the latest. */
function keepOnDisk(drafts: KeptDrafts): Promise<boolean> {
  wanted = drafts.length > 0 ? JSON.stringify(drafts) : null;
  const owner = recordsOwner();
  if (!owner) return Promise.resolve(false);
  keeping ??= writeWanted(keptDraftsKey(owner));
  return keeping;
}

async function writeWanted(owner: string): Promise<boolean> {
  let isKept = true;
  do {
    const drafts = wanted;
    isKept = await askBridge(bridgeOf(), appRequests.keepDrafts, { owner, drafts }).catch(() => false);
    if (isKept) onDisk = drafts;
  } while (isKept && onDisk !== wanted);
  allKeptStore.set(isKept);
  keeping = null;
  return isKept;
}

/** Keeps the last words typed until the Runtime has them: a page that ends has no time left to send them. */
export function keepDraftsOverReload(): void {
  onUnsavedDrafts((isSavable) => {
    const drafts = draftsNotSavedYet();
    const isInSession = keepInSession(drafts);
    const isAllSaved = drafts.length === 0;
    if (isAllSaved ? onDisk !== null : !(isSavable && isInSession)) void keepOnDisk(drafts);
    else if (isAllSaved) allKeptStore.set(true);
  });
}

/** What still becomes words, such as speech. */
const writers = new Set<() => Promise<unknown>>();
export const finishBeforeEnd = (finish: () => Promise<unknown>): unknown => writers.add(finish);

/** The longest that somebody waits who quits or signs out. */
const STORE_LIMIT_MS = 2000;

/** Has all that the person wrote stored, in the Runtime or beside it; false where some of it is nowhere. */
export async function storeAllDrafts(): Promise<boolean> {
  const timeUp = pause(STORE_LIMIT_MS).then(() => false);
  const written = Promise.all([...writers].map((finish) => finish())).then(() => true);
  const isWritten = await Promise.race([written, timeUp]);
  const left = await unsavedDrafts(timeUp);
  return (left.length === 0 || (await keepOnDisk(left))) && isWritten;
}

/** Whether nothing is lost now, or the person gives up what could be stored nowhere. */
export const mayLeaveDrafts = async (): Promise<boolean> =>
  (await storeAllDrafts()) || askBridge(bridgeOf(), appRequests.mayLoseDrafts).catch(() => true);

let isRestored = false;

/** Gives the kept texts back to their drafts, once. They stay here as well until the Runtime has them. */
export async function restoreUnsentDrafts(owner: RecordOwner): Promise<void> {
  if (isRestored) return;
  isRestored = true;
  const key = keptDraftsKey(owner);
  const ofPage = sessionStorage.getItem(key);
  if (ofPage !== null) restore(ofPage);
  const request = askBridge(bridgeOf(), appRequests.keptDrafts, { owner: key });
  // Earlier versions kept them in the browser, which writes late.
  const ofMivo = (await request.catch(() => null)) ?? localStorage.getItem(key);
  localStorage.removeItem(key);
  onDisk ??= ofMivo;
  if (ofPage === null && ofMivo !== null && recordsOwner() === owner) restore(ofMivo);
}

function restore(kept: string): void {
  try {
    keepDrafts(KeptDraftsSchema.parse(JSON.parse(kept)));
  } catch (error) {
    reportHandledError(error, { site: "app_updated.save_drafts" });
  }
}
