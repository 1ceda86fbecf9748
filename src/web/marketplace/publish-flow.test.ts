/*
 * Runs the publish flow against scripted answers and checks its state, the requests it sends and
 * the form rules. `open` builds a flow whose n-th request gets the n-th answer and whose retries
 * wait in a list until a test runs them, so no real time passes. The tests send `preview` even
 * where the answer is `published`, because the flow acts on the answer's state.
 */
import type { ExportReply, ExportRequest } from "@mivo/shared/marketplace/export";
import type { Metadata } from "@mivo/shared/marketplace/items";
import { afterEach, expect, it, vi } from "vitest";
import { formDraft } from "../stores/form-draft";
import { resetAppData } from "../stores/lifecycle";
import {
  canPrepare,
  createPublishFlow,
  isPublishLocked,
  PUBLISH_FORM,
  type PublishState,
  prepareRequest,
} from "./publish-flow";

const item = { kind: "coworker", id: "juni" } as const;
const preview = { action: "preview", item } as const;
const metadata: Metadata = {
  kind: "coworker",
  title: "Juni",
  description: "Plans",
  inputs: "A place",
  outputs: "A plan",
  requirements: "None",
  author: "Ada",
  licence: "MIT",
  version_label: "1",
  skill: null,
  skills: [],
  notices: [],
};
const file = (path: string, text = path) => ({ path, bytes: text.length, sha256: "0".repeat(64), text });
const files = [
  ...["AGENTS.md", "LICENSE", "skills/report/SKILL.md", "skills/alpha/SKILL.md"].map((path) => file(path)),
  file("keys.txt", "password: hunter2"),
];
const selection = { state: "selection", files, metadata, published: null } as const satisfies ExportReply;
const published = {
  state: "published",
  listing_id: "listing_0198f5a2-7b3c-7000-8a01-4f6b2c9d1e01",
  version: "version_0198f5a2-7b3c-7000-8a01-4f6b2c9d1e01",
} as const satisfies ExportReply;

// A new flow starts from its stored draft and the tests share one item id, so words left by one
// test would show up in the next.
afterEach(resetAppData);

function open(...replies: readonly unknown[]) {
  const asked: ExportRequest[] = [];
  const later: (() => void)[] = [];
  const flow = createPublishFlow({
    item,
    draft: formDraft(PUBLISH_FORM, item.id),
    // `push` returns the new length, so the first request reads `replies[0]`. A request beyond the
    // list gets undefined, which the flow turns into a failed reply.
    ask: async (request) => replies[asked.push(request) - 1],
    schedule(run) {
      later.push(run);
      return () => later.splice(later.indexOf(run), 1);
    },
  });
  return { flow, asked, later, state: flow.store.getSnapshot };
}

it("leaves out what is private, and asks for exactly what was chosen and seen", async () => {
  const { flow, state } = open(selection);
  await flow.send(preview);
  expect(state().chosen).not.toContain("keys.txt");
  flow.toggle("LICENSE");
  flow.edit({ title: "June" });
  const chosen = files.filter(({ path }) => !["LICENSE", "keys.txt"].includes(path));
  // Files keep the order of the selection, whereas `skills` comes out sorted and replaces the
  // empty list in the metadata. `expected` carries path, size and hash, but not the text.
  expect(prepareRequest(item, state())).toEqual({
    action: "prepare",
    item,
    files: chosen.map(({ path }) => path),
    expected: chosen.map(({ text: _, ...seen }) => seen),
    metadata: { ...metadata, title: "June", skills: ["alpha", "report"] },
  });
});

it("keeps what the person wrote and chose until it is public", async () => {
  const { flow, state } = open(
    selection,
    { state: "changed" },
    { ...selection, files: files.slice(1) },
    published,
    selection,
  );
  await flow.send(preview);
  flow.toggle("LICENSE");
  flow.edit({ title: "June" });
  await flow.send(preview);
  await flow.send(preview);
  // The `changed` answer left words and choice alone. The third answer lacks AGENTS.md, so that
  // path drops out, while LICENSE stays out although it is offered again.
  expect(state().chosen).toEqual(["skills/alpha/SKILL.md", "skills/report/SKILL.md"]);
  expect(state().metadata?.title).toBe("June");
  await flow.send(preview);
  await flow.send(preview);
  // The fourth answer was `published`, so this selection counts as a fresh start: the default
  // choice and the answer's own metadata replace what was written.
  expect(state().chosen).toContain("LICENSE");
  expect(state().metadata).toEqual(metadata);
});

it("waits for another request of the item, and can be left meanwhile unless something may become public", async () => {
  const { flow, asked, later, state } = open({ state: "busy" }, { state: "busy" }, selection);
  await flow.send(preview);
  expect(state()).toMatchObject({ busy: true, waiting: true });
  expect(isPublishLocked(state())).toBe(false);
  expect(isPublishLocked({ ...state(), action: "submit" })).toBe(true);
  later.pop()?.();
  // `pop` emptied the list before the retry ran, so a length of 1 means that the second busy
  // answer has scheduled another one.
  await vi.waitFor(() => expect(later).toHaveLength(1));
  later.pop()?.();
  await vi.waitFor(() => expect(state()).toMatchObject({ busy: false, waiting: false }));
  expect(asked).toEqual([preview, preview, preview]);
});

it("says that it failed when an answer makes no sense, and hears nothing after it was closed", async () => {
  const { flow, state } = open({ state: "sold" }, published);
  await flow.send(preview);
  expect(state().reply).toEqual({ state: "failed", error: "unavailable" });
  const sent = flow.send(preview);
  // Closing before the answer arrives makes the request outdated, so `published` is dropped and
  // the earlier failure stays.
  flow.close();
  await sent;
  expect(state().reply).toMatchObject({ state: "failed" });
});

// Lengths count in UTF-8 bytes: 100 times "é" is 200 bytes, and the "a" makes 201, though these
// are only 101 characters. The 33 notices are one more than `MAX_NOTICES`.
it.each<[string, Partial<PublishState>, boolean]>([
  ["a whole form", {}, true],
  ["no file", { chosen: [] }, false],
  ["a blank field", { metadata: { ...metadata, outputs: " " } }, false],
  ["a title of 201 bytes", { metadata: { ...metadata, title: `${"é".repeat(100)}a` } }, false],
  [
    "too many notices",
    { metadata: { ...metadata, notices: Array(33).fill({ path: "N", author: "A", licence: "MIT" }) } },
    false,
  ],
])("can go on with %s: %s", (_what, changes, expected) => {
  const state = { ...open().state(), metadata, chosen: ["LICENSE"], ...changes };
  expect(canPrepare(state)).toBe(expected);
});
