/*
 * Puts together the page of everything that waits: signed-out engines, groups of waiting things
 * and results of scheduled runs. Waiting things come from the board and are grouped with the help
 * of the threads their chats belong to. The screen also asks for the session histories behind
 * proposals and keeps the target of the bulk dialog, which the groups set and closing clears. How
 * far the data is loaded and whether it is stale decide on the banner and on whether an empty list
 * may be called empty.
 */
import { Suspense, useMemo, useRef, useState } from "react";
import { LocalCopyBanner } from "../../chat/screen/local-copy-banner";
import { PageColumn } from "../../coworkers/pages/page-column";
import { featureOff } from "../../device/bridge";
import { SignedOutEnginesSection } from "../../engines/list/signed-out";
import { useSignedOutEngines } from "../../engines/status/use-rows";
import { useMoment } from "../../hooks/moment";
import { useOutlasts } from "../../hooks/outlasts";
import { useI18n } from "../../i18n/use-i18n";
import { shownChatTitle } from "../../stores/chat-title";
import { useStale, useTablesLoaded } from "../../stores/loaded";
import { findChat, useCoworkers, useThreads } from "../../stores/records";
import { useSessionHistories } from "../../sync/session-histories";
import { EmptyState } from "../../ui/empty-state";
import { lazyComponent, usePreload } from "../../ui/lazy-component";
import { useListFocus } from "../../ui/list-focus";
import { Breadcrumbs, PageHeader } from "../../ui/page-chrome";
import { NEEDS_YOU_TABLES, type NeedsYouBoard, useNeedsYouBoard } from "../board";
import { useNeedsPreview } from "../preview";
import type { BulkTarget } from "./bulk-dialog";
import { NeedsYouGroups } from "./group-section";
import { type InboxGroup, inboxGroups } from "./groups";
import { InstallHint } from "./install-hint";
import { ResultsSection, useScheduledResults } from "./results";

const BulkDialog = lazyComponent(async () => (await import("./bulk-dialog")).BulkDialog);

/** Most losses of the connection are over before anybody would notice. */
const QUIET_MS = 1000;

/**
 * Defined outside the hook, so the board gets the same selector function on each render.
 */
const whatWaits = ({ waiting }: NeedsYouBoard) => waiting;

/**
 * Groups the waiting things by way of a lookup that leads from a chat to its thread, and from
 * there to the name of the lead coworker. The lookup gives undefined for a chat whose thread is
 * not found, and `lead` is undefined for an unknown coworker.
 */
function useInboxGroups(): readonly InboxGroup[] {
  const waiting = useNeedsYouBoard(whatWaits);
  const threads = useThreads();
  const coworkers = useCoworkers();
  return useMemo(() => {
    const coworkerName = (id: string) => coworkers.find((coworker) => coworker.id === id)?.value.name;
    return inboxGroups(waiting, (chatId) => {
      const threadId = findChat(chatId)?.value.thread_id;
      const thread = threads.find(({ id }) => id === threadId);
      return (
        thread && {
          id: thread.id,
          title: shownChatTitle(thread.value.title),
          lead: coworkerName(thread.value.lead_coworker_id),
        }
      );
    });
  }, [waiting, threads, coworkers]);
}

/** Everything that waits for the person, to be answered where it stands. */
export function NeedsYouScreen() {
  const i18n = useI18n();
  const { text } = i18n;
  const moment = useMoment();
  const groups = useInboxGroups();
  const results = useScheduledResults();
  const signedOut = useSignedOutEngines();
  const isPreview = useNeedsPreview() !== null;
  // A preview needs no tables, so it counts as loaded. The hook stands left of `||` so that it
  // runs on each render, preview or not.
  const isLoaded = useTablesLoaded(NEEDS_YOU_TABLES) || isPreview;
  // Staleness does not count where `localHost` is off. useStale has to stay on the left of `&&`,
  // or the hook would be skipped on some renders.
  const isUnavailable = useOutlasts(useStale() && !featureOff("localHost"), QUIET_MS);
  // The sessions of the proposals alone; other rows add nothing.
  const proposing = groups.flatMap(({ rows }) =>
    rows.flatMap(({ subject }) => (subject.type === "proposal" ? [subject.group.session_id] : [])),
  );
  // Several proposals can share a session, and rows can change order. Without duplicates and
  // sorted, sessions b, a, b give "a,b" whichever row comes first.
  const sessions = [...new Set(proposing)].toSorted().join();
  useSessionHistories({ statuses: sessions, histories: sessions, failures: "" });
  // Null while no bulk dialog is open.
  const [target, setTarget] = useState<BulkTarget | null>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  // Once there are groups, the dialog may be asked for, so its code is fetched ahead.
  usePreload(BulkDialog, groups.length > 0);
  // Passed as a function because the heading's ref is still null during the first render.
  const list = useListFocus(() => heading.current);

  // Signed-out engines count too, so the empty state cannot show beside them. An empty list alone
  // is not enough for it: until the tables are loaded, or while the data is unavailable, that
  // place stays blank, as things may be waiting that are not known yet.
  const isEmpty = groups.length === 0 && results.length === 0 && signedOut.length === 0;
  return (
    <PageColumn>
      <Breadcrumbs phoneOnly ancestors={[]} current={text("needsYou.title")} />
      <PageHeader title={text("needsYou.title")} description={text("needsYou.body")} heading={heading} />
      {isUnavailable ? <LocalCopyBanner /> : <InstallHint />}
      <div ref={list} className="contents">
        {isEmpty ? (
          isLoaded &&
          !isUnavailable && (
            <div className="flex flex-1 items-center justify-center phone:items-start">
              <EmptyState
                tone="clear"
                pose="sleeping"
                title={text("needsYou.empty.title")}
                body={text("needsYou.empty.body")}
              />
            </div>
          )
        ) : (
          <div className="flex flex-col gap-space-28">
            <SignedOutEnginesSection rows={signedOut} />
            <NeedsYouGroups groups={groups} i18n={i18n} moment={moment} onSettle={setTarget} />
            <ResultsSection results={results} i18n={i18n} moment={moment} />
          </div>
        )}
      </div>
      {/* It tells what became of everything when nothing is left of the list. */}
      {target && (
        <Suspense>
          <BulkDialog {...target} i18n={i18n} onClose={() => setTarget(null)} />
        </Suspense>
      )}
    </PageColumn>
  );
}
