import { appRequests } from "@mivo/shared/bridge/requests/app";
import { DraftPartsSchema } from "@mivo/shared/records/draft";
import { appScopeOf, type RecordOwner } from "@mivo/shared/records/owner-scope";
import { reportHandledError } from "@mivo/shared/report/handled";
import { pause } from "@mivo/shared/values/pause";
import { z } from "zod";
import { askBridge, bridgeOf } from "../device/bridge";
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
  parts: DraftPartsSchema.optional(),
});
const KeptDraftsSchema = z.array(z.tuple([z.string(), KeptDraftSchema]));

/** What is kept in the session ends with Mivo. */
export function keepInSession(drafts: KeptDrafts): void {
  const owner = recordsOwner();
  if (!owner) return;
  const key = keptDraftsKey(owner);
  if (drafts.length === 0) sessionStorage.removeItem(key);
  else sessionStorage.setItem(key, JSON.stringify(drafts));
}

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
  keeping = null;
  return isKept;
}

/** Keeps the last words typed until the Runtime has them: a page that ends has no time left to send them. */
export function keepDraftsOverReload(): void {
  let isFull = false;
  onUnsavedDrafts((isSavable) => {
    const drafts = draftsNotSavedYet();
    try {
      keepInSession(drafts);
      isFull = false;
    } catch (error) {
      // A text too long to be kept here is so with every further letter.
      if (!isFull) reportHandledError(error, { site: "app_updated.save_drafts" });
      isFull = true;
    }
    const isAllSaved = drafts.length === 0;
    if (isAllSaved ? onDisk !== null : !isSavable) void keepOnDisk(drafts);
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
