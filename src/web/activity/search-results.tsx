/*
 * Draws the messages that a search found as rows of links. The ids in each entry are turned into
 * names through maps of coworkers and projects, and a snippet is made plain, given signs where it
 * was cut, and marked with the searched words. A plain click on such a row goes through the router
 * and takes the query along, while other clicks are left to the browser. While more is loading,
 * placeholder rows follow those that are there.
 */
import {
  type ChatSearchEntry,
  type ChatSearchSnippet,
  PERSONAL_GROUP_ID,
} from "@mivo/shared/runtime/protocol/tools/chats";
import { inOneLine } from "@mivo/shared/values/one-line";
import { searchTerms } from "@mivo/shared/values/search-words";
import { type MouseEvent, useMemo } from "react";
import { markdownPlainText } from "../chat/markdown/plain-text";
import { highlightSearchWords, SEARCH_MARK_CLASS } from "../chat/markdown/search-marks";
import { useI18n } from "../i18n/use-i18n";
import { chatAtHash, chatHash } from "../router/hashes";
import { navigate } from "../router/router";
import { shownChatTitle } from "../stores/chat-title";
import { SkeletonLine } from "../ui/badge";
import { SearchResultRow, TableSection } from "../ui/rows";
import type { ActivityRecords } from "./model";

interface ActivitySearchResultsProps {
  readonly entries: readonly ChatSearchEntry[];
  /** There are more than these. */
  readonly hasMore: boolean;
  readonly loading: boolean;
  readonly query: string;
  readonly records: Pick<ActivityRecords, "coworkers" | "projects">;
  readonly now: Date;
}

const PLACEHOLDERS = ["a", "b", "c", "d"] as const;
const PLACEHOLDER_WIDTHS = ["w-1/3", "w-3/4", "w-1/4"] as const;

/** The messages that were found, each leading to its place in its chat. */
export function ActivitySearchResults(props: ActivitySearchResultsProps) {
  const { entries, hasMore, loading, query, records, now } = props;
  const { text, formatNumber, formatWhen } = useI18n();
  const terms = useMemo(() => searchTerms(query), [query]);
  // Nothing is said to be missing while the search still runs; then the placeholders stand alone.
  if (!loading && entries.length === 0)
    return (
      <p role="status" className="text-secondary">
        {text("activity.search.empty")}
      </p>
    );
  const coworkers = new Map(records.coworkers.map(({ id, name }) => [id, name]));
  const projects = new Map(records.projects.map(({ id, name }) => [id, name]));
  // Entries without a project are looked up under this id, so they show the personal name instead
  // of none.
  projects.set(PERSONAL_GROUP_ID, text("activity.personal"));
  // The singular needs exactly one find and no more to come: 1 with more reads as "1+", which
  // takes the plural.
  const countKey =
    entries.length === 1 && !hasMore ? "activity.search.count.one" : "activity.search.count.other";
  return (
    <div className="flex flex-col gap-space-12">
      {entries.length > 0 && (
        <p role="status" className="text-secondary text-small">
          {text(countKey, { count: `${formatNumber(entries.length)}${hasMore ? "+" : ""}` })}
        </p>
      )}
      <TableSection label={text("activity.table.label")} messages busy={loading}>
        {entries.map(({ chat_id, title, project_id, coworker_id, at, snippet }) => {
          // With a snippet the link leads to the message itself, and as it is the row's key too,
          // two finds in one chat stay apart.
          const hash = snippet ? chatAtHash(snippet.session_id, snippet.seq) : chatHash(chat_id);
          const coworker = coworkers.get(coworker_id) ?? text("activity.column.agent");
          // An id that is not in the records gives undefined, and the row then names the coworker
          // alone.
          const project = projects.get(project_id ?? PERSONAL_GROUP_ID);
          return (
            <SearchResultRow
              key={hash}
              href={hash}
              title={shownChatTitle(title)}
              time={formatWhen(new Date(at), now)}
              snippet={snippet && highlightSearchWords(shownSnippet(snippet), terms, SEARCH_MARK_CLASS)}
              meta={project === undefined ? coworker : `${coworker} · ${project}`}
              {...(snippet && { onClick: (event) => openAtMessage(event, hash, query) })}
            />
          );
        })}
        {loading &&
          PLACEHOLDERS.map((place) => (
            <li key={place} className="flex flex-col gap-space-8 px-space-14 py-space-12">
              {PLACEHOLDER_WIDTHS.map((width) => (
                <SkeletonLine key={width} label={text("activity.title")} width={width} compact />
              ))}
            </li>
          ))}
      </TableSection>
    </div>
  );
}

/** Part of a message on few lines: without the marks of formatted text, and with signs where it was cut. */
function shownSnippet({ text, byte_offset, next_offset }: ChatSearchSnippet): string {
  const plain = inOneLine(markdownPlainText(text));
  // A cut is shown at each end where text is left out: an offset of 120 and a next offset of 360
  // give "… words …", while 0 and null give the words alone.
  return `${byte_offset > 0 ? "… " : ""}${plain}${next_offset === null ? "" : " …"}`;
}

/** The chat marks the words that were looked for. A link that is opened elsewhere does without. */
function openAtMessage(event: MouseEvent, hash: string, query: string): void {
  const { defaultPrevented, button, metaKey, ctrlKey, shiftKey, altKey } = event;
  if (defaultPrevented || button !== 0 || metaKey || ctrlKey || shiftKey || altKey) return;
  // The browser would otherwise follow the href itself, which does not carry the query.
  event.preventDefault();
  navigate(hash, query);
}
