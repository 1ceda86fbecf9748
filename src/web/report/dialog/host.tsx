/*
 * Keeps reporting ready for as long as it is mounted and shows the dialog when the store says that
 * it is open. On mounting it starts the timeline, the memory of the last chat and the shortcut,
 * all of which must run before a dialog opens to be of use to it. Unmounting stops them and clears
 * what they gathered.
 */
import { Suspense, useEffect } from "react";
import { useStoreSelector } from "../../hooks/use-store";
import { accountStore } from "../../stores/account";
import { lazyComponent } from "../../ui/lazy-component";
import { openReportDialog, resetReportDialog, trackBrowserChat, useReportDialog } from "../dialog-state";
import { forgetReportInfo, loadReportInfo } from "../info";
import { clearTimeline, watchReportTimeline } from "../timeline";

/**
 * The dialog's code is loaded when it is first rendered, which is at the first opening.
 */
const ProblemReportDialog = lazyComponent(async () => (await import("./dialog")).ProblemReportDialog);

type Press = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

/**
 * Shift turns the key into "B", hence the lower case. Ctrl+Shift+B and Cmd+Shift+B match; with Alt
 * held, neither does.
 */
export const isReportShortcut = ({ key, ctrlKey, metaKey, shiftKey, altKey }: Press): boolean =>
  key.toLowerCase() === "b" && shiftKey && (ctrlKey || metaKey) && !altKey;

/** Shows the report dialog over whatever the window shows, and keeps what a report will need. */
export function ReportHost() {
  const dialog = useReportDialog();
  const userId = useStoreSelector(accountStore, ({ account }) => account?.user_id ?? null);
  // It names the person who would get the answer.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another person has another address.
  useEffect(() => void loadReportInfo(), [userId]);
  useEffect(() => {
    const stops = [watchReportTimeline(), trackBrowserChat(), followShortcut()];
    // The watchers stop first, so that none of them can add to what is cleared next. The reset
    // also lifts the capturing flag, which closing would leave set, and a set flag blocks later
    // openings.
    return () => {
      for (const stop of stops) stop();
      clearTimeline();
      resetReportDialog();
      forgetReportInfo();
    };
  }, []);
  // Closing unmounts the dialog, so the next opening starts in the writing phase without an old
  // reference.
  if (!dialog.open) return null;
  return (
    <Suspense>
      <ProblemReportDialog dialog={dialog} />
    </Suspense>
  );
}

function followShortcut(): () => void {
  const open = (event: KeyboardEvent) => {
    if (!isReportShortcut(event)) return;
    // Comes after the check, so other keys keep what the browser does with them. Pressing the
    // shortcut again while a dialog is open or being prepared has no effect, as openReportDialog
    // returns early.
    event.preventDefault();
    void openReportDialog();
  };
  document.addEventListener("keydown", open);
  return () => document.removeEventListener("keydown", open);
}
