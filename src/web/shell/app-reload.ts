import { reportHandledError } from "@mivo/shared/report/handled";
import { z } from "zod";
import { markReloadedFrom, showLoopGuard } from "../device/app-updated";
import {
  type KeptDraftTexts,
  onUnsavedDrafts,
  restoreKeptDraftText,
  textsNotSavedYet,
  unsavedDraftTexts,
} from "../stores/drafts";
import { subscribeLoadedTables, tablesLoaded } from "../stores/loaded";

// The page may be loaded anew at any time: for a newer build, by the person, after a crash. What stands unsent in the
// composers is carried over.

const KEPT_TEXT_KEY = "mivo.appUpdated.keptText";

const KeptTextsSchema = z.array(z.tuple([z.string(), z.object({ text: z.string(), baseline: z.string() })]));

/** How long the Runtime has to take the drafts before they are kept here. */
const SAVE_LIMIT_MS = 2000;

let isReloading = false;

/** `automatic`: nobody asked for it, so it waits for the person where something could be lost. */
export async function reloadForUpdate(automatic: boolean): Promise<void> {
  if (isReloading) return;
  isReloading = true;
  const isKept = await keepUnsentTexts();
  const isMarked = markReloadedFrom();
  if (automatic && !(isKept && isMarked)) showLoopGuard();
  else window.location.reload();
  isReloading = false;
}

async function keepUnsentTexts(): Promise<boolean> {
  try {
    const limit = new Promise((resolve) => setTimeout(resolve, SAVE_LIMIT_MS));
    keepTexts(await unsavedDraftTexts(limit));
    return true;
  } catch (error) {
    reportHandledError(error, { site: "app_updated.save_drafts" });
    return false;
  }
}

function keepTexts(texts: KeptDraftTexts): void {
  if (texts.length > 0) sessionStorage.setItem(KEPT_TEXT_KEY, JSON.stringify(texts));
  else sessionStorage.removeItem(KEPT_TEXT_KEY);
}

/** Keeps the last words typed until the Runtime has them: a page that ends has no time left to send them. */
export function keepTextsOverReload(): void {
  let isFull = false;
  onUnsavedDrafts(() => {
    try {
      keepTexts(textsNotSavedYet());
      isFull = false;
    } catch (error) {
      // A text too long to be kept here is so with every further letter.
      if (!isFull) reportHandledError(error, { site: "app_updated.save_drafts" });
      isFull = true;
    }
  });
}

function takeKeptTexts(): z.infer<typeof KeptTextsSchema> {
  try {
    const kept = sessionStorage.getItem(KEPT_TEXT_KEY);
    sessionStorage.removeItem(KEPT_TEXT_KEY);
    return kept === null ? [] : KeptTextsSchema.parse(JSON.parse(kept));
  } catch {
    return [];
  }
}

/** Puts the kept texts back as soon as it is known what the Runtime has of them. */
export function restoreUnsentTexts(): void {
  const texts = takeKeptTexts();
  if (texts.length === 0) return;
  const stopWaiting = subscribeLoadedTables(() => {
    if (!tablesLoaded(["drafts"])) return;
    stopWaiting();
    for (const [id, text] of texts) restoreKeptDraftText(id, text);
  });
}
