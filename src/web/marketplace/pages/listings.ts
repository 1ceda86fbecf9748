/*
 * Keeps the marketplace's list in step with a search text, a kind and a page cursor. Typing
 * changes only `search`; after a short pause its trimmed form moves into `query`, and a new query
 * object starts a request. A first page replaces the items and a later page extends them. The
 * phase comes from comparing the current query object with the one last settled, so no loading
 * flag has to be kept in step.
 */
import { type ExactVersion, type List, ListRequestSchema } from "@mivo/shared/marketplace/contract";
import type { ItemKind } from "@mivo/shared/marketplace/items";
import { useEffect, useState } from "react";
import type { MarketplaceCaller } from "../caller";

const SEARCH_DELAY_MS = 250;

export type KindFilter = ItemKind | "all";

/** Where the list is: a fresh object asks anew. */
interface Query {
  readonly q: string;
  readonly kind: KindFilter;
  /** Null for the first page. */
  readonly cursor: string | null;
}

export interface Listings extends List {
  readonly phase: "loading" | "ready" | "failed";
  /** As the person typed it. */
  readonly search: string;
  readonly isSearchValid: boolean;
  readonly kind: KindFilter;
  readonly setSearch: (search: string) => void;
  readonly showKind: (kind: KindFilter) => void;
  readonly showAll: () => void;
  readonly loadMore: () => void;
  readonly retry: () => void;
}

const START: Query = { q: "", kind: "all", cursor: null };
const EMPTY: List = { items: [], next_cursor: null };

/** A listing may have moved from one page to the next meanwhile. */
function appended(known: readonly ExactVersion[], more: readonly ExactVersion[]): ExactVersion[] {
  // Known entries win: [a, b] followed by [b, c] gives [a, b, c], with the earlier b kept.
  const ids = new Set(known.map(({ listing }) => listing.listing_id));
  return [...known, ...more.filter(({ listing }) => !ids.has(listing.listing_id))];
}

/** What the marketplace has for the person's search; what was found stays until something else is. */
export function useListings(client: MarketplaceCaller, onUnauthorized: () => void): Listings {
  const [search, setSearch] = useState("");
  const [query, setQuery] = useState(START);
  const [results, setResults] = useState(EMPTY);
  const [settled, setSettled] = useState<{ readonly query: Query; readonly ok: boolean } | null>(null);
  const isSearchValid = ListRequestSchema.safeParse({ q: search }).success;

  useEffect(() => {
    // A text the schema rejects asks nothing, so the last results stay on screen.
    if (!isSearchValid) return;
    const timer = setTimeout(() => {
      const q = search.trim();
      // Returning the same object when only outer spaces changed avoids a needless request. A real
      // change drops the cursor, which belonged to the old search.
      setQuery((current) => (current.q === q ? current : { ...current, q, cursor: null }));
    }, SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [search, isSearchValid]);

  useEffect(() => {
    const stop = new AbortController();
    const { q, kind, cursor } = query;
    const request = { ...(q && { q }), ...(kind !== "all" && { kind }), ...(cursor !== null && { cursor }) };
    void client.list(request, stop.signal).then((reply) => {
      // A newer query or an unmount has taken over, and a late reply must not overwrite its
      // results.
      if (stop.signal.aborted) return;
      if (reply.ok)
        setResults(({ items }) =>
          cursor === null ? reply.value : { ...reply.value, items: appended(items, reply.value.items) },
        );
      else if (reply.error === "unauthorized") onUnauthorized();
      setSettled({ query, ok: reply.ok });
    });
    return () => stop.abort();
  }, [client, query, onUnauthorized]);

  return {
    ...results,
    phase: settled?.query !== query ? "loading" : settled.ok ? "ready" : "failed",
    search,
    setSearch,
    isSearchValid,
    kind: query.kind,
    showKind: (kind) => {
      if (kind !== query.kind) setQuery({ ...query, kind, cursor: null });
    },
    showAll: () => {
      setSearch("");
      // Copied because setting `START` itself would change nothing when it is already the current
      // query.
      setQuery({ ...START });
    },
    loadMore: () => setQuery({ ...query, cursor: results.next_cursor }),
    // Equal values in a new object are enough to ask again, since the effect compares identity.
    retry: () => setQuery({ ...query }),
  };
}
