import { reportHandledError } from "@mivo/shared/report/handled";
import { pause } from "@mivo/shared/values/pause";
import { markReloadedFrom, showLoopGuard } from "../device/app-updated";
import { keepInSession } from "../stores/kept-drafts";
import { unsavedDrafts } from "../stores/left-drafts";

/** How long the Runtime has to take the drafts before they are kept here. */
const SAVE_LIMIT_MS = 2000;

let isReloading = false;

/** `automatic`: nobody asked for it, so it waits for the person where something could be lost. */
export async function reloadForUpdate(automatic: boolean): Promise<void> {
  if (isReloading) return;
  isReloading = true;
  const isKept = await keepUnsentDrafts();
  const isMarked = markReloadedFrom();
  if (automatic && !(isKept && isMarked)) showLoopGuard();
  else window.location.reload();
  isReloading = false;
}

async function keepUnsentDrafts(): Promise<boolean> {
  try {
    keepInSession(await unsavedDrafts(pause(SAVE_LIMIT_MS)));
    return true;
  } catch (error) {
    reportHandledError(error, { site: "app_updated.save_drafts" });
    return false;
  }
}
