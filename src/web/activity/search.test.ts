/*
 * Runs searches against a made-up Runtime whose pages are given by cursor, and checks what
 * startSearch publishes. The helper keeps each published state, so a test waits until the last one
 * is no longer loading and then looks at its entries, phase and cursor. Notices live in a shared
 * store, hence they are cleared before each test.
 */
import { callerOver, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { clearToasts, toastStore } from "../ui/toasts";
import { startSearch } from "./search";

testPage();
beforeEach(clearToasts);

const chat = `ses_${newUuidV7()}`;
const entry = (seq: number) => ({
  kind: "chat",
  chat_id: chat,
  title: "Chat",
  project_id: null,
  coworker_id: "ada",
  at: 1,
  state: null,
  coverage_complete: true,
  source: null,
  snippet: {
    session_id: chat,
    seq,
    text: "found",
    byte_offset: 0,
    total_bytes: 5,
    next_offset: null,
    source: `#/chat/${chat}/at/${seq}`,
  },
});
const coverage = { scanned_chats: 1, pending_index_chats: 0, partial_history_chats: 0 };

type Page = readonly [seqs: readonly number[], next: string | null];

/** A Runtime with a page for each cursor; the first has none. */
function runtime(pages: Readonly<Record<string, Page>>, properties: object = { result_mode: {} }) {
  const callTool = vi.fn(async ({ arguments: args }: { arguments: { cursor?: string } }) => {
    const [seqs = [], next_cursor = null] = pages[args.cursor ?? ""] ?? [];
    return { structuredContent: { entries: seqs.map(entry), coverage, next_cursor } };
  });
  // Support for message search is read from the names in properties; without result_mode the
  // search falls back to titles.
  const listTools = async () => ({ tools: [{ name: "chat_search", inputSchema: { properties } }] });
  return { callTool, client: callerOver({ callTool, listTools } as never) };
}

/**
 * startSearch publishes its first state before it returns, so last() has a value at once. Each
 * call has a probe of its own and asks the Runtime anew.
 */
function search(client: RuntimeCaller | null, query = "found") {
  const states: Parameters<Parameters<typeof startSearch>[0]["publish"]>[0][] = [];
  const filters = { query, projectId: null, coworkerId: null, state: null };
  const run = startSearch({ client, probe: {}, filters, publish: (state) => states.push(state) });
  const last = () => states.at(-1);
  return { ...run, last, settled: () => vi.waitFor(() => expect(last()?.phase).not.toBe("loading")) };
}
const seqs = ({ last }: ReturnType<typeof search>) => last()?.entries.map(({ snippet }) => snippet?.seq);

it("skips empty pages, and lists what comes twice once", async () => {
  // The first page is empty and leads on to a, whose finds 3 and 2 end the read at b. That page
  // brings 2 again, which keeps its place, and adds 1.
  const { client } = runtime({ "": [[], "a"], a: [[3, 2], "b"], b: [[2, 1], null] });
  const found = search(client);
  await found.settled();
  expect([seqs(found), found.last()?.next]).toEqual([[3, 2], "b"]);
  found.loadMore("b");
  await found.settled();
  expect([seqs(found), found.last()?.next]).toEqual([[3, 2, 1], null]);
});

it("leaves blank words alone, and the titles to the table where the Runtime finds no messages", async () => {
  const { client, callTool } = runtime({});
  expect(search(client, "  ").last()?.phase).toBe("idle");
  const old = runtime({}, { query: {} });
  const found = search(old.client);
  await found.settled();
  expect(found.last()?.phase).toBe("titles");
  expect([callTool, old.callTool].some(({ mock }) => mock.calls.length > 0)).toBe(false);
});

it("fails once where the pages go in a circle, and tries again from the start", async () => {
  // Page a names itself as the next one. The cursor is then seen a second time, which ends the
  // search with an error instead of an endless loop.
  const pages: Record<string, Page> = { "": [[], "a"], a: [[], "a"] };
  const found = search(runtime(pages).client);
  await found.settled();
  expect(found.last()).toMatchObject({ phase: "error", entries: [] });
  pages.a = [[1], null];
  toastStore.getSnapshot()[0]?.action?.onClick();
  await found.settled();
  expect(seqs(found)).toEqual([1]);
  expect(toastStore.getSnapshot()).toEqual([]);
});

it("says nothing more once it was stopped", async () => {
  const { client } = runtime({ "": [[1], null] });
  const found = search(client);
  found.stop();
  // A second search on the same client gives the stopped one time to answer; it must still be at
  // the loading state from before the stop.
  await search(client).settled();
  expect(found.last()?.phase).toBe("loading");
});
