import { mkdirSync, mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { connectClient, removeFolder, type TestClient } from "../daemon/testing";

const ada = { user_id: "ada", organization_id: "o" };
const scope = '["o","ada","local"]';
let home: string;
let daemon: Daemon;
let call: TestClient["call"];

async function start() {
  const environment = { PATH: home, HOME: home };
  daemon = (await startDaemon({ directory: join(home, "runtime"), environment })) as Daemon;
  ({ call } = await connectClient(daemon));
}
beforeAll(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "mivo-account-")));
  await start();
});
afterAll(async () => {
  await daemon.stop();
  await removeFolder(home);
});

const put = (collection: string, id: string, value: object) =>
  daemon.context.records.put(collection, id, { version: 1, ...ada, ...value });
const localAccount = async (action: object) => (await call("local_account", { action })).result;

it("keeps whose account it is, for the one who read the last selection", async () => {
  expect(await localAccount({ kind: "read" })).toEqual({ version: 0, account: null });
  const select = { kind: "select", account: ada, if_version: 0 };
  expect(await localAccount(select)).toEqual({ version: 1, account: ada });
  await expect(localAccount({ ...select, account: null })).rejects.toMatchObject({
    data: { code: "state_version_conflict" },
  });
  // The application tells it after each outage.
  expect(await localAccount({ ...select, if_version: 1 })).toEqual({ version: 1, account: ada });
  expect(await localAccount({ kind: "read" })).toEqual({ version: 1, account: ada });
  expect(await call("schedule_account", { account: ada })).toEqual({ ok: true });
});

it("keeps the computer's locale beside the region that the person chose", async () => {
  const region = { collection: "settings", id: "device-region" };
  const system = (system_locale: string) => call("app_system_locale", { system_locale });
  expect(await system("nb-NO")).toEqual({});
  expect((await call("records_get", region)).value).toEqual({ region: "system", system_locale: "nb-NO" });
  await call("records_put", { ...region, value: { region: "pt-BR", system_locale: "nb-NO" } });
  await system("en-US");
  await system("en-US");
  expect(await call("records_get", region)).toMatchObject({
    value: { region: "pt-BR", system_locale: "en-US" },
    version: 3,
  });
});

it("lists the folders of an account's own projects and coworkers", async () => {
  const [mine, chosen] = ["mine", "chosen"].map((name) => join(home, name)) as [string, string];
  for (const folder of [mine, chosen]) {
    mkdirSync(folder);
    daemon.context.workFolders.choose(folder);
  }
  put("projects", "mine", { name: "Mine", folder: mine });
  put("projects", "theirs", { name: "Theirs", folder: chosen, user_id: "bo" });
  put("coworkers", "kim", { name: "Kim", engine: null, model: null });
  const { folder } = await call("prepare_coworker_folder", { coworker_id: "kim" });
  const folders = (projection: string) => localAccount({ kind: "folders", account: ada, projection });
  expect(await folders("open")).toEqual({ folders: expect.toSatisfy(sameMembers([mine, folder])) });
  expect(await folders("work")).toEqual({ folders: expect.toSatisfy(sameMembers([mine, chosen, folder])) });
});
const sameMembers = (expected: readonly unknown[]) => (found: readonly unknown[]) =>
  JSON.stringify([...found].sort()) === JSON.stringify([...expected].sort());

it("lets coworkers act without asking only once the person said so, also after a restart", async () => {
  const allows = () => daemon.context.machinePolicy.modeHere("yolo") === "yolo";
  const spawn = () => call("spawn", { cwd: join(home, "mine"), mode: "yolo", prompt: "hi" });
  expect(await call("app_machine_policy", { action: "refresh" })).toEqual({ reloaded: false });
  const account = { scope, offline: false };
  expect(await call("app_machine_policy", { action: "account", account })).toEqual({ reloaded: true });
  await expect(spawn()).rejects.toMatchObject({ data: { code: "yolo_not_allowed" } });

  put("chats", "ses_1", { user_id: "bo", yolo_confirmed: true });
  expect(allows()).toBe(false);
  put("chats", "ses_2", { yolo_confirmed: true });
  expect(allows()).toBe(true);
  await call("records_delete", { collection: "chats", id: "ses_2", if_version: 1 });
  expect(allows()).toBe(false);
  put("settings", scope, { notifications: true, default_mode: "yolo" });
  await daemon.stop();
  await start();
  await expect(spawn()).rejects.toMatchObject({ data: { code: "no_harness_available" } });
});
