/*
 * Puts the activity page together: a loader brings in the chat history page by page, a model
 * builder turns it into a table, and a search finds messages. One choice of words and filters
 * feeds both, and the phase of the search decides which of the two is drawn. What is still to come
 * is fetched by one load-more element, whose cursor comes from the search or from the history. On
 * a phone the filters sit in a panel behind a header button; elsewhere they stand above the list.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { useMoment } from "../hooks/moment";
import { useOutlasts } from "../hooks/outlasts";
import { useStore } from "../hooks/use-store";
import { useI18n } from "../i18n/use-i18n";
import { useRuntimeClient } from "../stores/current-runtime";
import { useStale, useTablesLoaded } from "../stores/loaded";
import { parentOfSession } from "../stores/session-parents";
import { UnreadCount } from "../ui/badge";
import { BaseButton, Button } from "../ui/button";
import { AlertLine } from "../ui/dialog";
import { EmptyState } from "../ui/empty-state";
import { Icon } from "../ui/icon";
import { PageHeader, useCompactHeader, useHeaderAction } from "../ui/page-chrome";
import { BelowTitleBar } from "../window/chrome";
import {
  ActivityFilterPanel,
  ActivityFilters,
  ActivitySearchField,
  chosenFilters,
  NO_CHOICE,
} from "./filters";
import { moreRows, rowCount, useActivityHistory } from "./history";
import { useKeptChoice } from "./kept-choice";
import { createHistoryLoader } from "./load-history";
import { activityTableBuilder } from "./model";
import { type ActivitySearch, useActivitySearch } from "./search";
import { ActivitySearchResults } from "./search-results";
import { ActivityLoadMore, ActivityTable, ActivityTableFrame } from "./table";

const COLUMN_CLASS = "mx-auto flex w-full max-w-dialog-wide flex-col px-space-32 phone:px-space-16";

/**
 * The state's initializer makes one loader for as long as the screen is mounted. With another
 * client the effect first closes it and then opens it for the new one.
 */
function useHistoryPages() {
  const client = useRuntimeClient();
  const [loader] = useState(() => createHistoryLoader({ rowCount, moreRows }));
  useEffect(() => {
    loader.open(client);
    return loader.close;
  }, [loader, client]);
  return { client, loader, history: useStore(loader.store) };
}

/** A search takes a moment with each letter: until it takes longer, what was found before stays. */
const QUIET_MS = 250;

/**
 * While a new search has no entries yet, the last settled ones stand in for them. With 12 messages
 * found for "pla", typing "n" keeps the 12 for up to 250 ms; after that the empty loading state
 * goes through. The phase stays "loading" all the while.
 */
function useSteadySearch(search: ActivitySearch): ActivitySearch {
  // Loading a further page does not count as new, since its entries so far are still there.
  const isNew = search.phase === "loading" && search.entries.length === 0;
  const [settled, setSettled] = useState(search);
  // State is set while rendering, so React draws again at once. Entries are compared by reference:
  // a search that gave a new array with each render would never come to rest here.
  if (!isNew && (settled.phase !== search.phase || settled.entries !== search.entries)) setSettled(search);
  const isSlow = useOutlasts(isNew, QUIET_MS);
  // A settled state other than "ready" is not carried over, so nothing old comes up after an error
  // or blank words.
  return isNew && !isSlow && settled.phase === "ready" ? { ...search, entries: settled.entries } : search;
}

/** Every chat, and what was said in them. */
export function ActivityScreen({ narrow }: { readonly narrow: boolean }) {
  const moment = useMoment();
  const { text, locale } = useI18n();
  const phone = useCompactHeader();
  const { client, loader, history } = useHistoryPages();
  const { pages, phase } = history;
  const { records, preview } = useActivityHistory(history);
  const [chosen, change] = useKeptChoice();
  // Later ones win: what the person chose goes over the preview's state, and that over the
  // defaults.
  const choice = { ...NO_CHOICE, ...(preview && { state: preview.state }), ...chosen };
  const search = useSteadySearch(useActivitySearch(client, choice));
  // After an error, in the "titles" phase and with blank words, the table of chats takes the place
  // of the messages.
  const isSearching = choice.query.trim() !== "" && search.phase !== "error" && search.phase !== "titles";

  const { projectId, coworkerId, state } = choice;
  // The table is narrowed by the words only where the search left them to the titles; otherwise
  // the model is built without them.
  const query = search.phase === "titles" ? choice.query : "";
  const [buildTable] = useState(activityTableBuilder);
  const model = useMemo(
    () => buildTable(records, { query, projectId, coworkerId, state, locale }, text("activity.personal")),
    [buildTable, records, query, projectId, coworkerId, state, locale, text],
  );
  const isArchivedScope = phone && model.unarchive;
  // The archived scope on a phone is one filter that does not count: with a count of 1, 1 > 1 is
  // false, and an empty list is told as empty rather than as filtered down to nothing.
  const isFiltered = choice.query.trim() !== "" || chosenFilters(choice) > (isArchivedScope ? 1 : 0);
  const filters = { choice, onChange: change, options: model, phone, filtered: isFiltered };

  const region = useRef<HTMLElement>(null);
  const filterKey = JSON.stringify([choice.query, projectId, coworkerId, state]);
  const isOnline = !useStale() && client !== null;
  // Null takes the load-more element away: at the end of the list, and after a failed read of the
  // history, where a button offers to try again.
  const next = isSearching
    ? search.next
    : phase !== "error" && moreRows(pages.rows)
      ? pages.nextBefore
      : null;
  const header = <PageHeader title={text("activity.title")} description={text("activity.body")} />;
  return (
    <BelowTitleBar>
      <div data-phone={phone} data-archived={model.unarchive} className="flex min-h-0 flex-1 flex-col">
        {phone ? (
          <>
            <div className="sr-only">{header}</div>
            <PhoneFilters {...filters} />
          </>
        ) : (
          // It keeps the room of the list's scroll bar, so that both have the same edges.
          <div className="shrink-0 overflow-hidden [scrollbar-gutter:stable_both-edges]">
            <div className={`gap-space-20 pt-space-16 pb-space-16 ${COLUMN_CLASS}`}>
              {header}
              <div className="flex flex-wrap items-center gap-space-8">
                <ActivitySearchField {...filters} />
                <ActivityFilters {...filters} />
              </div>
            </div>
          </div>
        )}
        <ActivityTableFrame region={region} filterKey={filterKey}>
          <div className={`gap-space-16 pb-space-28 phone:pt-space-16 ${COLUMN_CLASS}`}>
            {isSearching ? (
              <ActivitySearchResults
                entries={search.entries.filter(({ chat_id }) => parentOfSession(chat_id) === null)}
                hasMore={search.next !== null}
                loading={search.phase === "loading"}
                query={choice.query}
                records={records}
                now={moment}
              />
            ) : (
              <ActivityTable
                model={model}
                phone={phone}
                narrow={phone || narrow}
                isPreview={preview !== null}
                now={moment}
                region={region}
                empty={phase !== "loading" && <NoChats filtered={isFiltered} archived={model.unarchive} />}
              />
            )}
            {phase === "error" && !isSearching && (
              <div className="flex flex-wrap items-center gap-space-12">
                <AlertLine>{text("activity.error")}</AlertLine>
                <Button variant="secondary" size="sm" track="common.tryAgain" onClick={loader.retry}>
                  {text("common.tryAgain")}
                </Button>
              </div>
            )}
            {next !== null && (
              <ActivityLoadMore
                region={region}
                loading={isSearching ? search.phase === "loading" : phase === "loading"}
                loadKey={JSON.stringify([next, filterKey, isSearching])}
                connected={isOnline}
                onLoad={isSearching ? search.loadMore : loader.loadMore}
              />
            )}
          </div>
        </ActivityTableFrame>
      </div>
    </BelowTitleBar>
  );
}

type PhoneFiltersProps = Omit<Parameters<typeof ActivityFilterPanel>[0], "onClose">;

/** A button in the bar at the top, and the panel that it opens. */
function PhoneFilters(filters: PhoneFiltersProps) {
  const { text } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  const { choice } = filters;
  // Words that are looked for count as one more: two filters and a query show 3.
  const count = chosenFilters(choice) + (choice.query.trim() === "" ? 0 : 1);
  const button = useMemo(
    () => (
      <BaseButton
        track="activity.filter.panel"
        label={text("activity.filter.panel")}
        title={text("activity.filter.panel")}
        haspopup="dialog"
        expanded={isOpen}
        availableReadOnly
        onClick={() => setIsOpen(true)}
        className="flex h-control-lg min-w-control-lg shrink-0 items-center justify-center gap-space-6 rounded-md px-space-10"
      >
        <Icon name="list-filter" size={18} />
        <UnreadCount value={count} />
      </BaseButton>
    ),
    [text, isOpen, count],
  );
  useHeaderAction(button);
  return isOpen && <ActivityFilterPanel {...filters} onClose={() => setIsOpen(false)} />;
}

interface NoChatsProps {
  readonly filtered: boolean;
  readonly archived: boolean;
}

/**
 * Filtered lists get a line of text: a count of 0, or the archive's own words. Without filters it
 * is the larger empty state.
 */
function NoChats({ filtered, archived }: NoChatsProps) {
  const { text, formatNumber } = useI18n();
  // Until these tables are there, having no rows proves nothing, so the unfiltered case draws
  // nothing.
  const isLoaded = useTablesLoaded(["chats", "projects", "coworkers"]);
  const nothing = text(archived ? "activity.archived.empty" : "activity.chats.empty");
  if (filtered)
    return (
      <p role="status" className="text-secondary">
        {archived ? nothing : text("activity.search.count.other", { count: formatNumber(0) })}
      </p>
    );
  return (
    isLoaded && (
      <div className="m-auto py-space-28">
        <EmptyState pose={archived ? "peeking" : "sitting"} title={nothing} />
      </div>
    )
  );
}
