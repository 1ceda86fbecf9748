/*
 * Checks that a draft outlives its page through local storage and goes when its chat does. Modules
 * are loaded anew for each page while the storage stays, so what a later page finds cannot come
 * from the memory of an earlier one.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../../../device/testing";
import type { ViewReference } from "../reference";
import { viewKey } from "../reference";

beforeEach(() => {
  testPage();
});
afterEach(() => {
  vi.unstubAllGlobals();
});

/** As the next page finds them. */
async function nextPage() {
  vi.resetModules();
  // Imported after the reset, so that this is the instance with which the fresh kept-drafts module
  // registers its listener.
  const { notifyRecordGone } = await import("../../../stores/lifecycle");
  return { ...(await import("./kept-drafts")), notifyRecordGone };
}

const base = { text: "one", version: "v", bytes: 3, lineEnding: "none", bom: false } as const;
const reference: ViewReference = {
  personalChatId: "ses_1",
  sessionId: "ses_1",
  seq: 1,
  occurrence: 0,
  entry: "note.md",
  path: "note.md",
  title: "Note",
};

it("keeps an unsaved edit for the next page, for as long as its chat is there", async () => {
  const view = viewKey(reference);
  // Both ids differ, because a key that contains "ses_1" in quotes is forgotten with that chat.
  const other = viewKey({ ...reference, personalChatId: "ses_2", sessionId: "ses_2" });
  const first = await nextPage();
  for (const key of [view, other]) first.keepDraft(key, { text: "mine", base });
  const second = await nextPage();
  expect(second.keptDraft(view)).toEqual({ text: "mine", base });
  second.notifyRecordGone("chats", "ses_1");
  const third = await nextPage();
  expect([third.keptDraft(view), third.keptDraft(other)?.text]).toEqual([undefined, "mine"]);
  third.forgetDraft(other);
  expect((await nextPage()).keptDraft(other)).toBeUndefined();
});
