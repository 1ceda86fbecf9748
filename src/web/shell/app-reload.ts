import { markReloadedFrom, showLoopGuard } from "../device/app-updated";
import { mayLeaveDrafts, storeAllDrafts } from "../stores/kept-drafts";

let isReloading = false;

/** `automatic`: nobody asked for it, so it waits for the person where something could be lost. */
export async function reloadForUpdate(automatic: boolean): Promise<void> {
  if (isReloading) return;
  isReloading = true;
  const isKept = await (automatic ? storeAllDrafts() : mayLeaveDrafts());
  const isMarked = markReloadedFrom();
  if (isKept && (isMarked || !automatic)) window.location.reload();
  else if (automatic) showLoopGuard();
  isReloading = false;
}
