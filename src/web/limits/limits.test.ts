import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { type LiveStores, startLiveStores } from "../../../e2e/live-stores";
import { connectClient } from "../../../platform/runtime/src/daemon/testing";
import { createPersonalChatStarter } from "../chat/delivery/start/personal";
import { currentRuntime } from "../stores/current-runtime";
import { saveRecord } from "../stores/record-write";
import { findHardLimit, getCoworkers } from "../stores/records";
import { addHardLimit, changeHardLimit, changeHardLimitMode } from "./change";
import { removeLimit } from "./removal";
import { runningLimitChats } from "./verify";

let stores: LiveStores;

const limit = (id: string) => {
  const found = findHardLimit(id);
  if (!found) throw new Error("The limit is not there");
  return found;
};

beforeAll(async () => {
  stores = await startLiveStores();
  const coworker = { version: 1, ...stores.owner, name: "Ada", engine: "claude", model: null } as never;
  await vi.waitFor(async () => expect(await saveRecord("coworkers", "ada", coworker)).toBe(true));
});
afterAll(() => stores.stop());

it("holds a chat until its limits are ready, and has changed ones in force there or as they were", async () => {
  const owner = { coworker_id: "ada", project_id: null };
  expect(await addHardLimit("files", { ...owner, text: "Never delete files", mode: "enforced" })).toBeNull();
  const [ada] = getCoworkers();
  const client = currentRuntime();
  if (!ada || !client) throw new Error("Nobody is there");
  const started = await createPersonalChatStarter(() => ada).run(client, {
    prompt: "say hi",
    key: crypto.randomUUID(),
    engine: "claude",
    model: null,
  });
  expect(started).toMatchObject({ ok: true });
  await vi.waitFor(() => expect(limit("files").value.policy).toMatchObject({ kind: "deleteFiles" }));

  await vi.waitFor(() => expect(runningLimitChats(() => true)).toHaveLength(1));
  expect(await changeHardLimitMode(limit("files"), "ask_first")).toBeNull();
  expect(await changeHardLimit(limit("files"), { text: "Never read secret/" })).toBeNull();
  await vi.waitFor(() => expect(limit("files").value.policy).toMatchObject({ read_paths: ["secret/"] }));

  const refused = await changeHardLimitMode(limit("files"), "enforced", async () => false);
  expect(refused).toEqual({ step: "confirmation", restored: true });
  expect(limit("files").value).toMatchObject({ mode: "ask_first", policy: { read_paths: ["secret/"] } });
});

it("goes though the Runtime has just written to it, and stays where somebody gave it another text", async () => {
  const owner = { coworker_id: "ada", project_id: null };
  const { client, call } = await connectClient(stores.runtime());
  const write = async (id: string, change: object) => {
    const { value } = limit(id);
    await call("records_put", { collection: "hard_limits", id, value: { ...value, ...change } });
  };
  for (const id of ["mail", "calls"])
    expect(await addHardLimit(id, { ...owner, text: `Never use ${id}`, mode: "enforced" })).toBeNull();
  const versionOf = (id: string) => limit(id).record_version ?? 0;
  await write("mail", { compile_rebuild_owner: "ada" });
  expect(await removeLimit("coworker", "mail", versionOf("mail"))).toBe("removed");
  const seen = versionOf("calls");
  await write("calls", { text: "Never call before nine" });
  expect(await removeLimit("coworker", "calls", seen)).toBe("changed");
  client.close();
});
