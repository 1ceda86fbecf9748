/*
 * Checks how changeChatArchive hides a chat's row, asks questions and drops late answers, using
 * the shared chatArchiveStore and a Runtime whose replies the test releases by hand. Each test
 * puts chat records in the cache, starts changes, inspects the store while they wait, and then
 * answers. Because the stores are shared, they are reset after each test.
 */
import type { Chat } from "@mivo/shared/records/chat";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import type { LifecycleReply } from "@mivo/shared/runtime/protocol/tools/lifecycle";
import { afterEach, expect, it } from "vitest";
import { setCurrentRuntime } from "../stores/current-runtime";
import { resetAppData } from "../stores/lifecycle";
import { putCachedRecord } from "../stores/records";
import { type ArchiveOwner, changeChatArchive, chatArchiveStore } from "./chat-archive";

afterEach(() => {
  resetAppData();
  setCurrentRuntime(null);
});

const putChat = (id: string, archived: boolean) =>
  putCachedRecord({ table: "chats", id, value: { archived, session_ids: [id] } as unknown as Chat });
/**
 * A request can be in the store without hiding its row, so only those marked hidden count.
 */
const hiddenChats = () =>
  [...chatArchiveStore.getSnapshot().requests].filter(([, { hidden }]) => hidden).map(([id]) => id);
const questions = () =>
  chatArchiveStore
    .getSnapshot()
    .questions.map(({ chatId, about, returnTo }) => [chatId, about, returnTo] as const);

/** A Runtime that answers each request when the test says so. */
function startRuntime() {
  // Replies go out in the order of the calls: the first answer settles the oldest request still
  // waiting.
  const waiting: ((reply: LifecycleReply) => void)[] = [];
  const asked: unknown[] = [];
  setCurrentRuntime(
    callerOver({
      async callTool({ arguments: { id, confirmed } }) {
        // The call is noted before it waits, so asked also shows requests without an answer.
        asked.push([id, confirmed]);
        const reply = await new Promise<LifecycleReply>((resolve) => waiting.push(resolve));
        return { structuredContent: { ...reply } };
      },
    }),
  );
  return { asked, answer: (reply: LifecycleReply) => waiting.shift()?.(reply) };
}

const owner: ArchiveOwner = { beforeHide() {}, focusReturned() {} };
const archive = (chatId: string) =>
  changeChatArchive(chatArchiveStore, { chatId, action: "archive", hidesNow: true }, owner);

it("hides a row from the press on until the record tells that the chat is archived", async () => {
  putChat("a", false);
  const runtime = startRuntime();
  const hadFocus: string[] = [];
  const done = changeChatArchive(
    chatArchiveStore,
    { chatId: "a", action: "archive", hidesNow: true },
    { ...owner, beforeHide: (id) => hadFocus.push(`${id}: ${hiddenChats().length} hidden`) },
  );
  // A second press while the first is under way must not reach the Runtime; the single entry in
  // asked at the end proves it.
  void archive("a");
  // beforeHide ran while 0 rows were hidden, so the owner can still look at the row and its focus.
  expect(hadFocus).toEqual(["a: 0 hidden"]);
  expect(hiddenChats()).toEqual(["a"]);

  runtime.answer({ state: "done", dismissed: 0 });
  await done;
  // The reply alone doesn't end the hiding. If it did, the row would flash back until the record
  // caught up.
  expect(hiddenChats()).toEqual(["a"]);
  putChat("a", true);
  expect(hiddenChats()).toEqual([]);
  expect(runtime.asked).toEqual([["a", false]]);
});

it("shows the rows again for what it has to ask, one question after another", async () => {
  for (const id of ["a", "b"]) putChat(id, false);
  const runtime = startRuntime();
  const changes = [archive("a"), archive("b")];
  // Both requests are waiting by now, so "confirm" goes to a and "partial" to b.
  runtime.answer({ state: "confirm" });
  runtime.answer({ state: "partial" });
  await Promise.all(changes);
  expect(hiddenChats()).toEqual([]);
  expect(questions()).toEqual([
    ["a", "working", "a"],
    ["b", "failed", "b"],
  ]);

  const [first] = chatArchiveStore.getSnapshot().questions;
  // The test narrows the type for run. If the question were of another kind, the last call would
  // still be ["b", false] and the next line would fail.
  if (first?.about === "working") first.run();
  expect(runtime.asked.at(-1)).toEqual(["a", true]);
});

it("says nothing of an answer that comes after the account was left", async () => {
  putChat("a", false);
  const runtime = startRuntime();
  const done = archive("a");
  // The reset comes while the request waits. Without it, "partial" would raise a "failed"
  // question, as it does for b in the test before.
  resetAppData();
  runtime.answer({ state: "partial" });
  await done;
  expect(questions()).toEqual([]);
});
