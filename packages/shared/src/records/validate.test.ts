import { describe, expect, it } from "vitest";
import { isOwnedBy, isUnownedRecord, normalizeRecordId, ownerScopedKey } from "./owner-scope";
import { DEFAULT_SETTINGS } from "./settings";
import { promotedValue, validateRecord } from "./validate";

const owner = { organization_id: 'o"1', user_id: "u1" };
const session = "ses_01890a5d-ac96-774b-bcce-b302099a8057";

describe("records of several accounts on one Runtime", () => {
  it("keeps settings apart under a key that reads back", () => {
    const key = ownerScopedKey("settings", "local", owner);
    expect(key).toBe('["o\\"1","u1","local"]');
    expect(normalizeRecordId("settings", key)).toBe("local");
    expect(normalizeRecordId("projects", key)).toBe(key);
    expect(ownerScopedKey("projects", "a", owner)).toBe("a");
  });

  it.each(["[", "[]", '["o","local"]', '["o","u","other"]', '["","u","local"]', "local"])(
    "leaves the key %s as it is",
    (key) => expect(normalizeRecordId("settings", key)).toBe(key),
  );

  it("knows whose a value is", () => {
    expect(isOwnedBy({ ...owner, name: "A" }, owner)).toBe(true);
    expect(isOwnedBy({ user_id: "u1" }, owner)).toBe(false);
    expect(isUnownedRecord("projects", "a", { version: 0 })).toBe(true);
    expect(isUnownedRecord("projects", "a", { user_id: "u1" })).toBe(false);
    expect(isUnownedRecord("settings", "device-region", { region: "system" })).toBe(false);
    for (const value of [null, [], "text", { user_id: 1 }]) {
      expect(isOwnedBy(value, owner) || isUnownedRecord("projects", "a", value)).toBe(false);
    }
  });
});

describe("validateRecord", () => {
  const envelope = { version: 1, organization_id: null, user_id: null };

  it.each([
    [{}, {}],
    [{ act_without_asking: true, level: "new", offered_start_at_login: true }, { default_mode: "yolo" }],
    [{ act_without_asking: true, default_mode: "auto" }, {}],
    [{ default_mode: "ask", engines: ["codex"] }, { engines: ["codex"] }],
  ])("lifts old settings %j", (stored, finished) => {
    expect(
      validateRecord("settings", "local", { version: 0, notifications: true, ...stored })?.value,
    ).toEqual({
      ...DEFAULT_SETTINGS,
      ...finished,
    });
  });

  it("reads the retired first-run step as the one that took its place", () => {
    const record = validateRecord("first_run", "local", { ...envelope, step: "aboutYou" });
    expect(record?.value.step).toBe("aiApps");
  });

  it("drops what earlier versions stored of a coworker and a project", () => {
    const coworker = { ...envelope, name: "Mia", engine: null, model: null };
    const stored = { ...coworker, browser_access: { any: 1 }, avatar: "cat" };
    expect(validateRecord("coworkers", "mia", stored)?.value).toEqual(coworker);
    const project = { ...envelope, name: "A", folder: "/a", group_id: null };
    expect(validateRecord("projects", "a", { ...project, share_setup: true })?.value).toEqual(project);
  });

  it("refuses ids that do not fit the collection", () => {
    const chat = {
      ...envelope,
      active_session_id: session,
      session_ids: [session],
      pending_continuation: null,
      project_id: "a",
      coworker_id: "mia",
      title: "Mail",
      archived: false,
    };
    expect(validateRecord("chats", session, chat)?.id).toBe(session);
    expect(validateRecord("chats", session.replace("7", "8"), chat)).toBeNull();
    expect(validateRecord("chats", "mail", chat)).toBeNull();
    expect(validateRecord("settings", "device-region", DEFAULT_SETTINGS)).toBeNull();
    expect(validateRecord("drafts", "", { ...envelope, text: "" })).toBeNull();
  });

  it("does not lift threads, which came after version 0", () => {
    const thread = {
      ...envelope,
      project_id: "a",
      lead_coworker_id: "mia",
      group_id: session.replace("ses", "grp"),
      title: "A",
      archived: false,
      last_read_at: null,
    };
    expect(validateRecord("threads", "t", thread)).not.toBeNull();
    const { organization_id: _, user_id: __, ...legacy } = { ...thread, version: 0 };
    expect(validateRecord("threads", "t", legacy)).toBeNull();
  });

  it("promotes a trained task as it was stored", () => {
    const stored = { version: 0, coworker_id: "mia", skill: "sort-mail" };
    const record = validateRecord("trained_tasks", "t", stored);
    expect(record?.value).toMatchObject({ project_id: null, schedules: [] });
    expect(record && promotedValue(record, stored)).toEqual({ ...stored, version: 1 });
  });
});
