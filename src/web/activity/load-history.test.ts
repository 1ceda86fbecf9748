/*
 * Checks how `createHistoryLoader` pages through a fake Runtime that serves eight sessions, two at
 * a time. The tests compare the cursors that were asked for, in order, with the rows and the phase
 * that the store ends up with.
 */
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import { expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { createHistoryLoader } from "./load-history";

testPage();

const ids = Array.from({ length: 8 }, (_, index) => `ses_${newUuidV7(1000 - index)}`);
const entry = (session_id: string): SessionListEntry => ({
  session_id,
  group_id: `grp_${newUuidV7()}`,
  parent_session_id: null,
  harness: "claude",
  kind: "spawned",
  state: "done",
  mode: "auto",
  model: null,
  cwd: "/",
  created_at: 1,
  ended_at: null,
});

/** A Runtime with pages of two sessions; `fails` says which page it refuses. */
function runtime(fails: (before: string | undefined) => boolean = () => false) {
  // A cursor is noted before the call can fail, so refused pages are counted too.
  const asked: (string | undefined)[] = [];
  const caller = callerOver({
    async callTool({ arguments: args }: { arguments: { before?: string } }) {
      asked.push(args.before);
      if (fails(args.before)) throw new Error("refused");
      // The cursor itself is not served again: `before` as `ids[1]` starts at index 2 and gives
      // `ids[2]` and `ids[3]`.
      const from = args.before === undefined ? 0 : ids.indexOf(args.before) + 1;
      const sessions = ids.slice(from, from + 2).map(entry);
      const next_before = from + 2 < ids.length ? ids[from + 1] : null;
      return { structuredContent: { sessions, next_before } };
    },
  } as never);
  return { caller, asked };
}

/** Only every fourth session is a chat. */
const chats = new Set([ids[3], ids[7]]);
/**
 * A load wants as many rows as a page has sessions, here two, but the chats sit at indexes 3 and
 * 7. The count goes 0, 1, 1, 2, so all four pages are needed.
 */
const rules = {
  rowCount: (rows: readonly SessionListEntry[]) =>
    rows.filter(({ session_id }) => chats.has(session_id)).length,
  moreRows: (rows: readonly SessionListEntry[]) => !rows.some(({ session_id }) => session_id === ids[7]),
};

it("reads on past pages without chats, and as far as any row can come", async () => {
  const { caller, asked } = runtime();
  const { store, open } = createHistoryLoader(rules);
  open(caller);
  await vi.waitFor(() => expect(store.getSnapshot().phase).toBe("idle"));
  expect(asked).toEqual([undefined, ids[1], ids[3], ids[5]]);
  expect(store.getSnapshot().pages.rows).toHaveLength(8);
});

it("keeps what it has when a page fails, and tries that page again", async () => {
  let isDown = true;
  // The third page is refused, which leaves the four rows of the first two.
  const { caller, asked } = runtime((before) => before === ids[3] && isDown);
  const { store, open, loadMore, retry } = createHistoryLoader(rules);
  open(caller);
  await vi.waitFor(() => expect(store.getSnapshot().phase).toBe("error"));
  expect(store.getSnapshot().pages.rows).toHaveLength(4);
  isDown = false;
  retry();
  // The retry is already in flight, so this call must do nothing; otherwise `ids[3]` would be
  // asked for once more.
  loadMore();
  await vi.waitFor(() => expect(store.getSnapshot().phase).toBe("idle"));
  expect(asked).toEqual([undefined, ids[1], ids[3], ids[3], ids[5]]);
});

it("shows nothing of a connection that was replaced", async () => {
  const old = runtime();
  const { store, open, close } = createHistoryLoader(rules);
  open(old.caller);
  close();
  const next = runtime();
  open(next.caller);
  await vi.waitFor(() => expect(store.getSnapshot().phase).toBe("idle"));
  // The first request went out before `close`, but its answer belongs to a past generation and is
  // dropped, so no second page is asked for.
  expect(old.asked).toEqual([undefined]);
  expect(next.asked).toHaveLength(4);
});
