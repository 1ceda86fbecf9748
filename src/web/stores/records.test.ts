/*
 * Runs the record caches against the real stores and the real write bookkeeping, with nothing
 * mocked but one listener. Small builders make validated records, which go in through the writers
 * as a full listing, a partial page or a single put, and come out through the readers. The stores
 * live at module level and are shared by the tests, so each test starts from cleared caches and
 * bookkeeping. Several checks compare by identity, because readers rely on unchanged data staying
 * the same object.
 */
import type { CachedRecord } from "@mivo/shared/records/record-meta";
import { validateRecord } from "@mivo/shared/records/validate";
import { beforeEach, expect, it, vi } from "vitest";
import { withoutOnboardingApply } from "./chats-view";
import { beginRecordWrite, clearRecordBookkeeping, endRecordWrite } from "./record-bookkeeping";
import {
  activeSessionOf,
  chatsStore,
  clearRecordCaches,
  findChat,
  getChats,
  getCoworkers,
  getHardLimits,
  getSettings,
  mergeRecordPage,
  putCachedRecord,
  removeCachedRecord,
  replaceCollection,
  settingsLoadedStore,
} from "./records";

/**
 * Takes a single digit, which completes the last group of the id to twelve characters.
 */
const session = (digit: number) => `ses_01890a5d-ac96-774b-bcce-b302099a805${digit}`;
const envelope = { version: 1, organization_id: "acme", user_id: "mia" };

function chat(digit: number, fields: object = {}): CachedRecord {
  const id = session(digit);
  // `fields` is spread last, so a test can override any default, the session list included.
  const value = {
    ...envelope,
    active_session_id: id,
    session_ids: [id],
    pending_continuation: null,
    project_id: null,
    folder: "/garden",
    coworker_id: "ada",
    title: "Seeds",
    archived: false,
    ...fields,
  };
  return validateRecord("chats", id, value) as CachedRecord;
}
const settings = (enter_key: "send" | "newline"): CachedRecord =>
  validateRecord("settings", "local", { ...envelope, notifications: true, enter_key }) as CachedRecord;
const chatIds = () => getChats().map(({ id }) => id);

beforeEach(() => {
  clearRecordCaches();
  // The first test leaves its settings write open; without this, later settings listings would be
  // passed over.
  clearRecordBookkeeping();
});

it("keeps what the page is writing when a listing arrives", () => {
  replaceCollection("chats", [chat(1), chat(2)]);
  const { own } = beginRecordWrite("chats", session(1));
  beginRecordWrite("settings", "local");
  // Chat 1 is being written, so its listed title "Old" is dropped. Chat 2 is missing from the
  // listing and goes, chat 3 comes in, and the kept row follows the listed ones: 3, then 1.
  replaceCollection("chats", [chat(1, { title: "Old" }), chat(3)]);
  replaceCollection("settings", [settings("send")]);
  expect(getChats().map(({ id, value }) => [id, value.title])).toEqual([
    [session(3), "Seeds"],
    [session(1), "Seeds"],
  ]);
  // A pending write makes the settings listing return before it sets the loaded flag.
  expect(settingsLoadedStore.getSnapshot()).toBe(false);
  endRecordWrite("chats", session(1), own, true);
  replaceCollection("chats", []);
  expect(chatIds()).toEqual([]);
});

it("tells readers of real changes only, and keeps the rows that did not change", () => {
  replaceCollection("chats", [chat(1), chat(2)]);
  const before = getChats();
  const listener = vi.fn();
  const unsubscribe = chatsStore.subscribe(listener);
  replaceCollection("chats", [chat(1), chat(2)]);
  mergeRecordPage([chat(2)]);
  putCachedRecord(chat(1));
  removeCachedRecord("chats", session(9));
  expect(listener).not.toHaveBeenCalled();
  // A page replaces a row in its place, so chat 2 stays at index 1 as the same object.
  mergeRecordPage([chat(1, { title: "Trees" })]);
  expect(listener).toHaveBeenCalledOnce();
  expect(getChats()[1]).toBe(before[1]);
  unsubscribe();
});

it("shows views of chats nothing of what happens on proposal cards", () => {
  replaceCollection("chats", [chat(1), chat(2)]);
  const view = withoutOnboardingApply(getChats());
  putCachedRecord(chat(1, { onboarding_apply: { card: { id: "p", status: "applied" } } }));
  // The put moved chat 1 to the end, which shows that the store did change while the view kept its
  // identity.
  expect(chatIds()).toEqual([session(2), session(1)]);
  expect(withoutOnboardingApply(getChats())).toBe(view);
  putCachedRecord(chat(1, { title: "Trees" }));
  expect(withoutOnboardingApply(getChats())).not.toBe(view);
});

it("lets go of a limit that becomes one of the browser", () => {
  const limit = { ...envelope, coworker_id: "ada", project_id: null, text: "No mail" };
  const put = (fields: object) =>
    putCachedRecord(validateRecord("hard_limits", "l1", { ...limit, ...fields }) as CachedRecord);
  put({});
  expect(getHardLimits()).toHaveLength(1);
  // A limit of this kind is not listed, so the put removes the row stored under the same id.
  put({ kind: "no_browser" });
  expect(getHardLimits()).toEqual([]);
});

it("shows coworkers in the order in which they came, whichever changed last", () => {
  const coworker = (name: string, created_at: number) => {
    const value = { ...envelope, name, engine: null, model: null };
    return { ...validateRecord("coworkers", name, value), created_at } as CachedRecord;
  };
  replaceCollection("coworkers", [coworker("Ada", 3), coworker("Bo", 1), coworker("Cy", 2)]);
  putCachedRecord(coworker("Dora", 4));
  // The higher version makes the row differ, so it moves to the end of the cache; sorting by
  // `created_at` still puts Bo first.
  putCachedRecord({ ...coworker("Bo", 1), record_version: 2 });
  expect(getCoworkers().map(({ id }) => id)).toEqual(["Bo", "Cy", "Ada", "Dora"]);
});

it("finds a chat by any of its sessions", () => {
  replaceCollection("chats", [
    chat(1, { active_session_id: session(2), session_ids: [session(1), session(2)] }),
  ]);
  expect([session(1), session(2)].map((id) => findChat(id)?.id)).toEqual([session(1), session(1)]);
  // Session 3 belongs to no chat and comes back as it was given.
  expect([session(1), session(3)].map(activeSessionOf)).toEqual([session(2), session(3)]);
  removeCachedRecord("settings", "device-region");
  putCachedRecord(settings("newline"));
  expect(getSettings().enter_key).toBe("newline");
});
