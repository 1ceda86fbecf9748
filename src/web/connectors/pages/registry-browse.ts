import {
  CONNECTOR_REGISTRY_QUERY_LIMIT,
  type RegistryEntry,
  type RegistryPage,
} from "@mivo/shared/connectors/registry";
import { withAllHiddenShown } from "@mivo/shared/values/hidden-characters";
import { pause } from "@mivo/shared/values/pause";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { ConnectorClient } from "../client";

/** How many pages without entries are passed over in one go. */
const REGISTRY_EMPTY_PAGE_SKIPS = 3;
/** A person who types is not yet waiting for an answer. */
const TYPING_PAUSE_MS = 200;

export interface RegistryList {
  /** "offline": nothing came at all. "page-error": no more came, though there is more. */
  readonly phase: "loading" | "ready" | "offline" | "page-error";
  readonly entries: readonly RegistryEntry[];
  /** Where the next page begins, or the one that failed; null at the end. */
  readonly cursor: string | null;
}

const REGISTRY_BROWSE_START: RegistryList = { phase: "loading", entries: [], cursor: null };

/** Reads on from a cursor until something comes, and gives the list with it. */
export async function readOn(
  list: RegistryList,
  from: string | null,
  /** The cursors that were asked for in this search. */
  asked: Set<string>,
  ask: (cursor: string | null) => Promise<RegistryPage | null>,
): Promise<RegistryList> {
  const known = from === null ? [] : list.entries;
  let cursor = from;
  for (let skipped = 0; ; skipped++) {
    const page = await ask(cursor);
    if (!page) return { ...list, phase: from === null ? "offline" : "page-error", cursor: from };
    if (cursor !== null) asked.add(cursor);
    // A catalog that leads in a circle has nothing new.
    const next = page.next_cursor !== null && asked.has(page.next_cursor) ? null : page.next_cursor;
    if (page.entries.length > 0 || next === null || skipped === REGISTRY_EMPTY_PAGE_SKIPS) {
      const entries = withNew(known, page.entries);
      const isStuck = entries.length === known.length && next !== null;
      return { phase: isStuck ? "page-error" : "ready", entries, cursor: next };
    }
    cursor = next;
  }
}

function withNew(known: readonly RegistryEntry[], more: readonly RegistryEntry[]): readonly RegistryEntry[] {
  const ids = new Set(known.map(({ id }) => id));
  const isNew = ({ id }: RegistryEntry) => !ids.has(id) && ids.add(id);
  return [...known, ...more.filter(isNew).map(asItReads)];
}

/** Anybody can publish there, also under a name that only looks like another. */
function asItReads(entry: RegistryEntry): RegistryEntry {
  const { name, description, publisher } = entry;
  return { ...entry, ...withAllHiddenShown({ name, description, publisher }) };
}

interface Load {
  readonly search: string;
  readonly cursor: string | null;
}

export interface RegistryBrowse extends RegistryList {
  readonly query: string;
  /** What was searched for. */
  readonly search: string;
  readonly changeQuery: (text: string) => void;
  readonly more: (cursor: string) => void;
  readonly retry: () => void;
}

/** The catalog, page by page, for what the person searches. */
export function useRegistryBrowse(client: ConnectorClient, supported: boolean): RegistryBrowse {
  const [query, setQuery] = useState("");
  /** Another object for each reason to read. */
  const [load, setLoad] = useState<Load>({ search: "", cursor: null });
  const [list, setList] = useState(REGISTRY_BROWSE_START);
  const asked = useRef(new Set<string>());
  const readFrom = useEffectEvent(({ registry }: ConnectorClient, { search, cursor }: Load) =>
    readOn(list, cursor, asked.current, (at) => registry(search, at)),
  );

  const settled = useRef<Load>(null);
  useEffect(() => {
    // The catalog is the same for the client that comes after an outage.
    if (!supported || settled.current === load) return;
    const stop = new AbortController();
    const { search, cursor } = load;
    async function read(): Promise<void> {
      if (cursor === null && search !== "") await pause(TYPING_PAUSE_MS, stop.signal);
      if (stop.signal.aborted) return;
      const next = await readFrom(client, load);
      if (stop.signal.aborted) return;
      settled.current = load;
      setList(next);
    }
    void read();
    return () => stop.abort();
  }, [client, supported, load]);

  return {
    ...list,
    query,
    search: load.search,
    changeQuery(text) {
      const typed = text.slice(0, CONNECTOR_REGISTRY_QUERY_LIMIT);
      setQuery(typed);
      if (typed.trim() === load.search) return;
      asked.current = new Set();
      setList(REGISTRY_BROWSE_START);
      setLoad({ search: typed.trim(), cursor: null });
    },
    more(cursor) {
      setList({ ...list, phase: "loading" });
      setLoad({ ...load, cursor });
    },
    retry() {
      setList({ ...list, phase: "loading" });
      setLoad({ ...load, cursor: list.phase === "page-error" ? list.cursor : load.cursor });
    },
  };
}
