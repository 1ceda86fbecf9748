import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { type LiveStores, startLiveStores } from "../../../e2e/live-stores";
import { connectClient } from "../../../platform/runtime/src/daemon/testing";
import { currentRuntime } from "../stores/current-runtime";
import { getChats, getCoworkers, getHardLimits, getProjects } from "../stores/records";
import { createProjectChatStarter } from "./chat-start";

let stores: LiveStores;
let folder: string;

beforeAll(async () => {
  stores = await startLiveStores();
  folder = realpathSync(mkdtempSync(join(tmpdir(), "mivo-project-")));
  const { call, client } = await connectClient(stores.runtime());
  const put = (collection: string, id: string, value: object) =>
    call("records_put", { collection, id, value: { version: 1, ...stores.owner, ...value } });
  await put("coworkers", "ada", { name: "Ada", engine: "claude", model: null });
  await put("projects", "site", { name: "Site", folder, group_id: null });
  await put("hard_limits", "prices", { coworker_id: null, project_id: "site", text: "Change no prices" });
  client.close();
  await vi.waitFor(() => {
    expect([getCoworkers(), getProjects(), getHardLimits()].map(({ length }) => length)).toEqual([1, 1, 1]);
  });
});
afterAll(async () => {
  await stores.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

it("starts one chat in the project for a message, with its limits, and has the first coworker lead whom it was for", async () => {
  const client = currentRuntime();
  const [ada] = getCoworkers();
  if (!client || !ada) throw new Error("The stores are not ready");
  const request = { prompt: "say hello", key: crypto.randomUUID(), engine: null, model: null };
  const task = { ...request, prompt: "say count", key: crypto.randomUUID(), taskId: "count" };
  expect(await createProjectChatStarter("site", () => ada).run(client, task)).toMatchObject({ ok: true });
  expect(getProjects()[0]?.value.lead_coworker_id).toBeUndefined();

  // The second one has forgotten the first, as after a reload.
  const start = () => createProjectChatStarter("site", () => ada).run(client, request);
  const first = await start();
  expect(first).toMatchObject({ ok: true, sessionId: expect.any(String) });
  expect(await start()).toEqual({ ...first, reused: true });

  const chat = await vi.waitFor(() => {
    const known = getChats().find(({ value }) => value.thread_id === request.key);
    if (!known) throw new Error("The chat is not there yet");
    return known.value;
  });
  expect(chat).toMatchObject({ project_id: "site", coworker_id: "ada", first_message: "say hello" });
  expect(chat.limit_context?.delivered).toContain("Change no prices");
  expect(getProjects()[0]?.value.lead_coworker_id).toBe("ada");
});
