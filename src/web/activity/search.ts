/*
 * Searches chat messages through a Runtime tool. The hook starts one run for each mix of
 * connection, account and filters, and stops the one before. A run first learns from the tool list
 * whether messages can be found, then reads pages until one holds something, and publishes the
 * outcome. Answers about support are kept per client and connection, so later runs share them. A
 * published state is shown only while its client and key still fit the present ones.
 */
import { reportHandledError } from "@mivo/shared/report/handled";
import type { RuntimeCaller, RuntimeCallResult } from "@mivo/shared/runtime/calling/call";
import { ToolListSchema } from "@mivo/shared/runtime/calling/history-provenance";
import {
  type ChatSearchEntry,
  type ChatSearchPage,
  chatTools,
} from "@mivo/shared/runtime/protocol/tools/chats";
import { useEffect, useRef, useState } from "react";
import { useAccount } from "../stores/account";
import { useAppApi, useConnectionResult } from "../stores/connection";
import { dismissToastsByTitle, showErrorToast } from "../ui/toasts";
import type { ActivityFilters } from "./model";

type SearchFilters = Omit<ActivityFilters, "locale">;

interface SearchState {
  /** "titles": this Runtime finds no messages, so the table is filtered by the titles of its chats. */
  readonly phase: "idle" | "loading" | "ready" | "error" | "titles";
  readonly entries: readonly ChatSearchEntry[];
  readonly next: string | null;
}

/**
 * One constant means one entries array, also inside LOADING. useSteadySearch compares entries by
 * reference, so a fresh array with each render would keep it setting state.
 */
export const EMPTY_ACTIVITY_SEARCH: SearchState = { phase: "idle", entries: [], next: null };
const LOADING: SearchState = { ...EMPTY_ACTIVITY_SEARCH, phase: "loading" };

export async function supportsChatSearch(client: RuntimeCaller): Promise<boolean> {
  if (!client.connection.listTools) return false;
  // A list of another shape leaves data undefined and counts as no support; a rejected call goes
  // on to the caller.
  const list = ToolListSchema.safeParse(await client.connection.listTools());
  const search = list.data?.tools.find(({ name }) => name === chatTools.chat_search.name);
  return Object.hasOwn(search?.inputSchema.properties ?? {}, "result_mode");
}

export const searchChats = (
  client: RuntimeCaller,
  { query, projectId, coworkerId, state }: SearchFilters,
  cursor: string | null,
  signal: AbortSignal,
): Promise<RuntimeCallResult<ChatSearchPage>> =>
  client.call(
    chatTools.chat_search,
    {
      query,
      result_mode: "messages",
      ...(projectId !== null && { project_id: projectId }),
      ...(coworkerId !== null && { coworker_id: coworkerId }),
      ...(state !== null && { state }),
      ...(cursor !== null && { cursor }),
    },
    { signal, deferRefusalReport: () => signal.aborted },
  );

/** Whether one Runtime, as it is connected now, finds messages. Asked once. */
interface Probe {
  pending?: Promise<boolean> | undefined;
  supported?: boolean;
}

const probes = new WeakMap<RuntimeCaller, Map<string, Probe>>();

function probeOf(client: RuntimeCaller, key: string): Probe {
  const known = probes.get(client) ?? new Map<string, Probe>();
  probes.set(client, known);
  const probe = known.get(key) ?? {};
  known.set(key, probe);
  return probe;
}

async function isSupported(client: RuntimeCaller, probe: Probe): Promise<boolean> {
  // Runs that start together wait for one promise. If it fails it is cleared, so that the next
  // search asks again rather than getting the old error.
  probe.pending ??= supportsChatSearch(client);
  try {
    probe.supported = await probe.pending;
    return probe.supported;
  } catch (error) {
    probe.pending = undefined;
    throw error;
  }
}

const FAILED = "activity.search.failed";

/** Entries are told apart by the message that they found. */
const searchResultKey = ({ chat_id, snippet }: ChatSearchEntry): string =>
  JSON.stringify([chat_id, snippet?.session_id, snippet?.seq]);

interface SearchRun {
  readonly client: RuntimeCaller | null;
  /** Null while it is unknown what the Runtime can do. */
  readonly probe: Probe | null;
  readonly filters: SearchFilters;
  readonly publish: (state: SearchState) => void;
}

/** Searches until it is stopped; `loadMore` goes on from a cursor. */
export function startSearch({ client, probe, filters, publish }: SearchRun) {
  const ended = new AbortController();
  const { signal } = ended;
  // A Map keeps the place of a key that is set again: 3, 2 and then 2, 1 give 3, 2, 1.
  let entries = new Map<string, ChatSearchEntry>();
  let seen = new Set<string>();
  let next: string | null = null;
  let isSearching = false;

  const show = (phase: SearchState["phase"]) => publish({ phase, entries: [...entries.values()], next });

  function fail(): void {
    seen = new Set();
    publish({ ...EMPTY_ACTIVITY_SEARCH, phase: "error" });
    showErrorToast(
      { key: FAILED },
      {
        retry() {
          entries = new Map();
          next = null;
          seen = new Set();
          void searchFrom(null);
        },
      },
    );
  }

  async function searchFrom(cursor: string | null): Promise<void> {
    // One read at a time: two at once would mix their cursors in next.
    if (isSearching || signal.aborted) return;
    isSearching = true;
    show("loading");
    try {
      if (!client) return fail();
      // The state stays at loading. The hook starts another run, with a probe, once the app API is
      // there.
      if (!probe) return;
      const isOffered = await isSupported(client, probe);
      // Checked again after each wait, since the run may have been stopped meanwhile and must
      // publish nothing more.
      if (signal.aborted) return;
      dismissToastsByTitle(FAILED);
      if (!isOffered) return publish({ ...EMPTY_ACTIVITY_SEARCH, phase: "titles" });
      if (await readPages(client, cursor)) show("ready");
    } catch (error) {
      // What fails after a stop is neither reported nor shown.
      if (signal.aborted) return;
      reportHandledError(error, { site: "activity.search" });
      fail();
    } finally {
      // Each way out of the try passes here; otherwise a later loadMore or retry would be turned
      // away.
      isSearching = false;
    }
  }

  /** Reads up to the next page that holds something. */
  async function readPages(caller: RuntimeCaller, from: string | null): Promise<boolean> {
    for (let cursor = from; ; cursor = next) {
      const page = await searchChats(caller, filters, cursor, signal);
      if (signal.aborted) return false;
      if (!page.ok) {
        fail();
        return false;
      }
      next = page.data.next_cursor;
      // Pages that lead back to an earlier cursor would be read without end. With a leading to a,
      // the second sight of a throws, and searchFrom turns that into the error state.
      if (next !== null && seen.has(next)) throw new Error("Repeated Activity search cursor");
      if (next !== null) seen.add(next);
      for (const entry of page.data.entries) entries.set(searchResultKey(entry), entry);
      if (page.data.entries.length > 0 || next === null) return true;
    }
  }

  dismissToastsByTitle(FAILED);
  if (filters.query.trim() === "") publish(EMPTY_ACTIVITY_SEARCH);
  else void searchFrom(null);
  return {
    loadMore(from: string): void {
      // A cursor that is no longer the next one is ignored, so an outdated request does not read a
      // page again.
      if (from === next) void searchFrom(from);
    },
    stop(): void {
      ended.abort();
      dismissToastsByTitle(FAILED);
    },
  };
}

export interface ActivitySearch extends SearchState {
  readonly loadMore: () => void;
}

/** Finds chats by what was said in them, anew with each change of what is looked for and of the connection. */
export function useActivitySearch(client: RuntimeCaller | null, filters: SearchFilters): ActivitySearch {
  const { query, projectId, coworkerId, state } = filters;
  const appApi = useAppApi();
  const { account } = useAccount();
  // Drawn again when the connection is another.
  useConnectionResult();
  const place = [client?.connection.connectionEpoch?.(), appApi, account?.organization_id, account?.user_id];
  // As a string it can be a dependency: an array would be new with each render and restart the
  // search.
  const probeKey = JSON.stringify(place);
  const key = JSON.stringify([probeKey, query, projectId, coworkerId, state]);
  const [shown, setShown] = useState({ client, key: "", state: EMPTY_ACTIVITY_SEARCH });
  const run = useRef<ReturnType<typeof startSearch> | null>(null);
  useEffect(() => {
    const own = startSearch({
      client,
      probe: client && appApi !== null ? probeOf(client, probeKey) : null,
      filters: { query, projectId, coworkerId, state },
      publish: (next) => setShown({ client, key, state: next }),
    });
    run.current = own;
    return own.stop;
  }, [client, appApi, probeKey, key, query, projectId, coworkerId, state]);

  const isCurrent = shown.client === client && shown.key === key;
  // After a change, the effect has not run yet on the first render. Old entries are held back and
  // loading is shown, or idle for blank words.
  const current = isCurrent ? shown.state : query.trim() === "" ? EMPTY_ACTIVITY_SEARCH : LOADING;
  // The known answer counts before the new run has published, so typing does not switch between
  // loading and titles.
  const isUnsupported = client !== null && probeOf(client, probeKey).supported === false;
  return {
    ...(isUnsupported ? { ...EMPTY_ACTIVITY_SEARCH, phase: "titles" as const } : current),
    loadMore: () => {
      if (isCurrent && shown.state.next !== null) run.current?.loadMore(shown.state.next);
    },
  };
}
