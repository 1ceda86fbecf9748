import { mkdirSync, mkdtempSync, rmdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { runtimeSocketUrl } from "@mivo/shared/runtime/calling/socket-url";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { afterAll, beforeAll, expect, it } from "vitest";
import { WebSocket } from "ws";
import { z } from "zod";
import { insertSession, startTestDaemon, type TestDaemon } from "../daemon/testing";
import { TOOLS } from "../tools";
import { NAMES_THINGS } from "./ownership";

const ada = { user_id: "ada", organization_id: "acme" };
const bob = { user_id: "bob", organization_id: "acme" };
const adasScope = '["acme","ada","local"]';
const SECRET = "walrus";
/** What Ada has on this computer. */
const chat = `ses_${newUuidV7()}`;
const project = newUuidV7();

let runtime: TestDaemon;
const call: TestDaemon["call"] = (name, args) => runtime.call(name, args);

async function signIn(account: typeof ada | null): Promise<void> {
  const { version } = (await call("local_account", { action: { kind: "read" } })).result as {
    version: number;
  };
  await call("local_account", { action: { kind: "select", account, if_version: version } });
}

beforeAll(async () => {
  runtime = await startTestDaemon();
  const { database, records, workFolders } = runtime.daemon.context;
  await signIn(ada);
  insertSession(database, chat);
  const folder = join(runtime.home, SECRET);
  mkdirSync(folder);
  workFolders.choose(folder);
  database.prepare("UPDATE sessions SET cwd = ?").run(folder);
  database.prepare("INSERT INTO app_session_scopes VALUES (?, ?)").run(chat, adasScope);
  const value = { version: 1, ...ada, name: SECRET, title: SECRET, coworker_id: "ana", session_ids: [chat] };
  records.put("chats", chat, value);
  records.put("projects", project, { version: 1, ...ada, name: SECRET, folder, group_id: null });
  records.put("settings", adasScope, value);
});
afterAll(() => runtime.stop());

type Schema = z.core.JSONSchema.BaseSchema;

interface Place {
  /** How one gets there: the names of members, and null for what stands in a list. */
  readonly path: readonly (string | null)[];
  readonly pattern: string | undefined;
}

/** Every place in a tool's arguments. */
function placesIn(schema: Schema, path: Place["path"] = []): readonly Place[] {
  const { anyOf = [], oneOf = [], allOf = [], properties = {}, items } = schema;
  const inside = [
    ...[...anyOf, ...oneOf, ...allOf].flatMap((part) => placesIn(part as Schema, path)),
    ...Object.entries(properties).flatMap(([name, part]) => placesIn(part as Schema, [...path, name])),
    ...(items ? placesIn(items as Schema, [...path, null]) : []),
  ];
  return inside.length > 0 ? inside : [{ path, pattern: schema.pattern }];
}

const takesIds = ({ path }: Place) => NAMES_THINGS.test(path.findLast((name) => name !== null) ?? "");
const argumentsWith = (id: string, { path }: Place) =>
  path.reduceRight<unknown>((value, name) => (name === null ? [value] : { [name]: value }), id) as object;

const calls = TOOLS.filter(({ audience }) => audience !== "coworker").map((tool) => ({
  title: [tool.name, tool.action].filter(Boolean).join(" "),
  tool,
  places: placesIn(z.toJSONSchema(tool.input(), { io: "input", unrepresentable: "any" })),
  action: tool.action === undefined ? {} : { action: tool.action },
}));

it.each(calls)("$title takes nothing that is another person's", async ({ tool, places, action }) => {
  for (const account of [bob, null]) {
    await signIn(account);
    for (const place of places.filter(takesIds)) {
      const args = { ...action, ...argumentsWith(chat, place) };
      await expect(call(tool.name, args), JSON.stringify(args)).rejects.toMatchObject({
        data: { code: "session_not_found" },
      });
    }
  }
});

it("knows by its name what is an id by its form", () => {
  const unknown = calls.flatMap(({ title, places }) =>
    places
      .filter((place) => /^\^(?:ses|grp|msg|att)_/.test(place.pattern ?? "") && !takesIds(place))
      .map(({ path }) => `${title}: ${path.join(".")}`),
  );
  // A place in a list, from which it goes on.
  expect(unknown).toEqual(["runtime_admin sessions: before"]);
});

const open = calls.filter(({ tool, action }) => tool.input().safeParse(action).success);
const asked = [
  ...open.map(({ tool, action }) => [tool.name, action] as const),
  ...["chats", "projects", "settings"].map((collection) => ["records_list", { collection }] as const),
  ["chat_search", { query: SECRET, result_mode: "messages" }] as const,
  ["chat_scratch", { action: "list" }] as const,
];

it.each(asked)("%s with %o tells nothing of another person's", async (name, args) => {
  await signIn(bob);
  const answer = JSON.stringify(await call(name, args).catch(({ message }) => message));
  expect(answer).not.toContain(SECRET);
  expect(answer).not.toContain(chat);
  expect(answer).not.toContain(project);
});

it("keeps all of it for the person's next sign-in", async () => {
  await signIn(null);
  const { cursor } = await call("sync");
  await signIn(ada);
  // Whoever read on from before would miss what was there all the time.
  const all = await call("sync", { since: cursor });
  expect(all).toMatchObject({ reset: true, sessions: [{ session_id: chat }] });
  expect(JSON.stringify(all.records)).toContain(project);
  expect(await call("chat_search", { query: SECRET, result_mode: "messages" })).toMatchObject({
    entries: [{ chat_id: chat }],
  });
  expect(await call("status", { session_id: chat })).toMatchObject({ state: "done" });
});

it("lets nobody write in another one's name, nor for an account that is not in use", async () => {
  await signIn(bob);
  const record = { collection: "projects", id: newUuidV7(), value: { version: 1, ...ada, name: "Bob's" } };
  for (const [name, args] of [
    ["records_put", record],
    ["list_harnesses", { app_scope: adasScope }],
  ] as const)
    await expect(call(name, args)).rejects.toMatchObject({ data: { code: "forbidden" } });
});

it("counts what one person said yes to for nobody else", async () => {
  const { computerUse, harnesses, ownership, workFolders } = runtime.daemon.context;
  const folder = mkdtempSync(join(tmpdir(), "mivo-chosen-"));
  const said = () => [
    workFolders.allows(folder, ownership.scope()),
    harnesses.picks("claude").disabled_models,
    computerUse.retry().ready,
  ];
  await signIn(ada);
  workFolders.choose(folder);
  harnesses.setPicks({ harness: "claude", disabled_models: ["opus"] });
  computerUse.acknowledge();
  expect(said()).toEqual([true, ["opus"], true]);
  await signIn(bob);
  expect(said()).toEqual([false, [], false]);
  const app_scope = ownership.scope();
  await expect(call("spawn", { cwd: folder, harness: "claude", app_scope })).rejects.toMatchObject({
    data: { code: "cwd_not_allowed" },
  });
  expect(workFolders.choose(folder)).toBe(true);
  expect(said()).toEqual([true, [], false]);
  await signIn(ada);
  expect(said()).toEqual([true, ["opus"], true]);
  rmdirSync(folder);
});

it("tells of what happens only whose it is, and begins anew with the next person", async () => {
  await signIn(bob);
  const { notices, records } = runtime.daemon.context;
  const socket = new WebSocket(runtimeSocketUrl(runtime.daemon.url));
  const told: string[] = [];
  const closed = new Promise((resolve) => socket.once("close", resolve));
  const heard = (text: string) =>
    new Promise<void>((resolve) =>
      socket.on("message", (data) => {
        if (String(data).includes(text)) resolve();
      }),
    );
  socket.on("message", (data) => void told.push(String(data)));
  const ready = heard("ready");
  await new Promise((resolve) => socket.once("open", resolve));
  socket.send(JSON.stringify({ type: "auth", token: runtime.daemon.token }));
  await ready;
  const isRefused = heard("session_not_found");
  for (const type of ["subscribe_sessions", "subscribe_records"]) socket.send(JSON.stringify({ type }));
  socket.send(JSON.stringify({ type: "subscribe", session_id: chat, after_seq: 0 }));
  await isRefused;
  const status = runtime.daemon.context.sessions.status(chat);
  if (status) notices.publish({ type: "session", status });
  records.change("projects", project, (value) => ({ ...value, name: `${SECRET}es` }));
  const isTold = heard("bobs");
  records.put("projects", "bobs", { version: 1, ...bob });
  await isTold;
  expect(told.join()).not.toMatch(new RegExp(`${chat}|${project}`));
  await signIn(ada);
  await closed;
});
