/*
 * Runs `saveCoworker` and `startTeachChat` against live stores that all tests here share. The
 * order matters: the first test makes "ada", and the second counts on her and her first chat.
 * Results are read from the record stores and the current route, with `vi.waitFor` where a change
 * may show only after the call has resolved.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { type LiveStores, startLiveStores } from "../../../../e2e/live-stores";
import { startTeachChat } from "../../actions/teach-chat";
import { translate } from "../../i18n/translate";
import "../../i18n/testing";
import { currentRoute } from "../../router/router";
import { saveRecord } from "../../stores/record-write";
import { getChats, getCoworkers, getProjects } from "../../stores/records";
import { saveCoworker } from "./save-coworker";

let stores: LiveStores;
beforeAll(async () => {
  stores = await startLiveStores({ coworker: "Oldest" });
});
afterAll(() => stores.stop());

/**
 * Fixed to English, so that a title such as "Chat with Ada" can be compared literally.
 */
const i18n = { text: (key: Parameters<typeof translate>[0], values = {}) => translate(key, values, "en") };
const value = (name: string) => ({ name, engine: "claude", model: null });
const chatsOf = (id: string) => getChats().filter((chat) => chat.value.coworker_id === id);
/**
 * Sets no `lead_coworker_id`, which is the gap that the first test expects to be filled.
 */
const addProject = (id: string) =>
  saveRecord("projects", id, {
    version: 1,
    organization_id: null,
    user_id: null,
    name: id,
    folder: `/${id}`,
    group_id: null,
  });

it("makes a coworker who opens the first chat, and has the oldest lead what nobody leads", async () => {
  // Read before Ada is saved, so it cannot be her.
  const [oldest] = getCoworkers();
  await addProject("shop");
  expect(await saveCoworker("ada", value("Ada"), i18n)).toBe("started");
  const [chat] = chatsOf("ada");
  expect(chat?.value).toMatchObject({ title: "Chat with Ada", first_message_app_owned: true });
  expect(currentRoute()).toMatchObject({ name: "chat", sessionId: chat?.id });
  expect(getProjects()[0]?.value.lead_coworker_id).toBe(oldest?.id);
});

it("opens one chat however often it is asked for, and leaves the person where they went", async () => {
  // Both calls start before either is awaited, so they overlap, and the hash changes while they
  // are under way. Two chats are expected in the end: the one from the test above and a single one
  // for both calls.
  const asked = [startTeachChat("ada", i18n.text, "teach"), startTeachChat("ada", i18n.text, "teach")];
  window.location.hash = "#/settings";
  expect(await Promise.all(asked)).toEqual(["started", "started"]);
  await vi.waitFor(() => expect(chatsOf("ada")).toHaveLength(2));
  expect(currentRoute().name).toBe("settings");
  expect(await startTeachChat("nobody", i18n.text, "work")).toBeNull();
});

it("leaves nothing of a coworker whom the person no longer wants while they are being made", async () => {
  window.location.hash = "#/coworkers";
  // They change their mind once the first chat is being made.
  let looks = 0;
  // `looks++ === 0` is true on the first call and false on each later one, so the wish is
  // withdrawn between the first check and the second.
  const saving = saveCoworker("bo", value("Bo"), i18n, () => looks++ === 0);
  expect(await saving).toBe("cancelled");
  await vi.waitFor(() => expect(getCoworkers().map(({ id }) => id)).not.toContain("bo"));
  await vi.waitFor(() => expect(chatsOf("bo")).toEqual([]));
  expect(currentRoute().name).toBe("coworkers");
});
