import { mkdtemp, rm } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { runtimeSocketUrl } from "@mivo/shared/runtime/calling/socket-url";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import type { SocketServerMessage } from "@mivo/shared/runtime/protocol/socket-frames";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { type Daemon, startDaemon } from "./start-daemon";
import { connectClient, insertSession, insertTextEvents, type TestClient } from "./testing";

let directory: string;
let daemon: Daemon;
let app: TestClient;
beforeEach(async () => {
  directory = await mkdtemp(join(tmpdir(), "mivo-daemon-"));
  daemon = (await startDaemon({ directory })) as Daemon;
  app = await connectClient(daemon);
});
afterEach(async () => {
  app.client.close();
  await daemon.stop();
  await rm(directory, { recursive: true, force: true, maxRetries: 10 });
});

interface Sent {
  readonly method?: string;
  readonly headers?: Record<string, string>;
  readonly body?: unknown;
}
function send(path: string, { method = "GET", headers = {}, body }: Sent = {}) {
  return new Promise<{ status: number | undefined; headers: Record<string, unknown> }>((resolve, reject) => {
    const sent = request(`${daemon.url}${path}`, { method, headers }, (response) => {
      response.resume();
      resolve({ status: response.statusCode, headers: response.headers });
    });
    sent.on("error", reject);
    sent.end(body === undefined ? undefined : JSON.stringify(body));
  });
}

const ANY_ANSWER = "application/json, text/event-stream";
const INITIALIZE = {
  protocolVersion: "2025-06-18",
  capabilities: {},
  clientInfo: { name: "page", version: "1" },
};

describe("the server", () => {
  it("admits the page and programs of this computer, with the token", async () => {
    const authorization = `Bearer ${daemon.token}`;
    const { token, gate } = daemon.context.coworkerEndpoint("ses_1");
    const coworker = `Bearer ${token}`;
    const cases: readonly [number, string, Record<string, string>][] = [
      [200, "/health", { authorization }],
      [200, "/health", { authorization, origin: "mivo://app" }],
      [200, "/health", { authorization, origin: "https://app.mivo" }],
      [403, "/health", { authorization, origin: "https://example.com" }],
      [403, "/health", { authorization, origin: "null" }],
      [403, "/health", { authorization, host: "example.com" }],
      [401, "/health", {}],
      [401, "/health", { authorization: `${authorization}0` }],
      [401, "/mcp", { authorization: `${coworker.replace("ses_1", "ses_2")}` }],
      [403, "/health", { authorization: coworker }],
      // The address where its AI app asks stands in the arguments of processes, for everybody to read.
      [401, "/mcp", { authorization: `Bearer ${gate.split("/").at(-1)}` }],
      [404, "/mcp", { authorization, "mcp-session-id": "unknown" }],
      [404, "/nowhere", { authorization }],
      [404, "//", { authorization }],
    ];
    for (const [status, path, headers] of cases) {
      expect([path, headers, (await send(path, { headers })).status]).toEqual([path, headers, status]);
    }
    const initialize = { jsonrpc: "2.0", id: 0, method: "initialize", params: INITIALIZE };
    const page = {
      authorization,
      origin: "mivo://app",
      "content-type": "application/json",
      accept: ANY_ANSWER,
    };
    expect(await send("/mcp", { method: "POST", headers: page, body: initialize })).toMatchObject({
      status: 200,
      headers: { "access-control-allow-origin": "mivo://app", "mcp-session-id": expect.any(String) },
    });
    const preflight = { origin: "mivo://app", "access-control-request-headers": "authorization" };
    expect(await send("/mcp", { method: "OPTIONS", headers: preflight })).toMatchObject({
      status: 204,
      headers: {
        "access-control-allow-origin": "mivo://app",
        "access-control-allow-headers": "authorization, mcp-session-id",
      },
    });
  });

  it("takes what the application's main process tells of itself", async () => {
    const headers = { authorization: `Bearer ${daemon.token}` };
    const started = await fetch(`${daemon.url}/health`, { headers }).then((answer) => answer.json());
    const presence = { epoch: "e", sequence: 2, owner: null, foreground: true };
    const current = { ...presence, runtime_started_at: started.started_at };
    const host = { path: "/tmp/socket", secret: "0".repeat(64) };
    const cases: readonly [status: number, path: string, body: unknown][] = [
      [204, "system-proxy", { pac: "PROXY localhost:1" }],
      [400, "system-proxy", {}],
      [204, "desktop-presence", current],
      [409, "desktop-presence", { ...current, sequence: 1, foreground: false }],
      [409, "desktop-presence", { ...presence, sequence: 3, runtime_started_at: "2020-01-01T00:00:00Z" }],
      [204, "model-metadata-host", host],
      [204, "computer-use-host", { computer_use: { ...host, provider: true } }],
      [400, "computer-use-host", host],
      [404, "something-else", {}],
    ];
    for (const [status, path, body] of cases) {
      const answer = await send(`/app/${path}`, { method: "POST", headers, body });
      expect([path, body, answer.status]).toEqual([path, body, status]);
    }
    expect(daemon.context.desktop).toMatchObject({
      systemProxy: "PROXY localhost:1",
      presence: { sequence: 2, foreground: true },
      modelMetadataHost: host,
      computerUseHost: host,
    });
  });
});

const draft = { collection: "drafts", id: "d" };
const value = { version: 1, text: "Hello" };
const refusal = (code: string, details?: object) => ({
  data: expect.objectContaining({ code, ...(details && { details }) }),
});

describe("the tools", () => {
  it("are listed with the properties that they take", async () => {
    const tools = await app.tools();
    const put = tools.find(({ name }) => name === "records_put");
    expect(put?.inputSchema).toMatchObject({
      type: "object",
      properties: { collection: { type: "string" }, guards: { type: "array" } },
      required: ["collection", "id", "value"],
    });
    // A tool with actions stands there once, and says which there are.
    const { inputSchema } = tools.find(({ name }) => name === "app_machine_policy") ?? {};
    expect(inputSchema).toMatchObject({
      properties: { action: { enum: ["account", "refresh"] }, account: {} },
      required: ["action"],
    });
    await expect(app.call("app_machine_policy", { action: "forget" })).rejects.toMatchObject(
      refusal("invalid_params"),
    );
    // A coworker has tools of its own and never the application's.
    const coworker = await connectClient({
      url: daemon.url,
      token: daemon.context.coworkerEndpoint("ses_1").token,
    });
    expect((await coworker.tools()).map(({ name }) => name)).not.toContain("records_put");
    await expect(coworker.call("records_get", draft)).rejects.toMatchObject({ code: -32_602 });
    coworker.client.close();
  });

  it("refuse with a number, a code and what was wrong", async () => {
    const large = { text: "x".repeat(256 * 1024) };
    const cases: readonly [tool: string, args: Record<string, unknown>, error: object][] = [
      ["no_such_tool", {}, { code: -32_602, message: "Unknown tool: no_such_tool" }],
      [
        "records_get",
        { collection: "secrets", id: "d" },
        {
          code: -32_602,
          ...refusal("invalid_params", { issues: [expect.objectContaining({ path: ["collection"] })] }),
        },
      ],
      ["records_put", { ...draft, value: large }, { code: -32_030, ...refusal("value_too_large") }],
    ];
    for (const [tool, args, error] of cases) {
      await expect(app.call(tool, args)).rejects.toMatchObject(error);
    }
  });

  it("write a record only while it and its guards have the expected versions", async () => {
    const put = (write: object) => app.call("records_put", { ...draft, value, ...write });
    const conflict = (details: object) => ({ code: -32_047, ...refusal("record_version_conflict", details) });
    expect(await put({ if_version: 0 })).toMatchObject({ version: 1 });
    await expect(put({ if_version: 0 })).rejects.toMatchObject(conflict({ ...draft, version: 1 }));
    const guard = { collection: "chats", id: "c", if_version: 1 };
    await expect(put({ if_version: 1, guards: [guard] })).rejects.toMatchObject(
      conflict({ collection: "chats", id: "c", version: 0 }),
    );
    expect(await put({ if_version: 1, guards: [{ ...guard, if_version: 0 }] })).toMatchObject({ version: 2 });
    await expect(app.call("records_delete", { ...draft, if_version: 1 })).rejects.toMatchObject(
      conflict({ ...draft, version: 2 }),
    );
    expect(await app.call("records_delete", { ...draft, if_version: 2 })).toEqual({ deleted: true });
    expect(await app.call("records_delete", { ...draft, if_version: 2 })).toEqual({ deleted: false });
    expect(await app.call("records_get", draft)).toEqual({ value: null, version: 0 });
    // Its versions go on where they were, so that no old copy passes for the new record.
    expect(await put({ if_version: 0 })).toMatchObject({ version: 4 });
  });

  it("say that the disk is full", async () => {
    const { database } = daemon.context;
    database.pragma(`max_page_count = ${database.pragma("page_count", { simple: true })}`);
    const large = { ...draft, value: { ...value, text: "x".repeat(200_000) } };
    await expect(app.call("records_put", large)).rejects.toMatchObject({
      code: -32063,
      data: { code: "out_of_resources", details: { resource: "disk" } },
    });
  });

  it("list records in pages", async () => {
    for (const id of ["b", "a", "c"]) await app.call("records_put", { collection: "drafts", id, value });
    const list = (after?: string) => app.call("records_list", { collection: "drafts", limit: 2, after });
    expect(await list()).toMatchObject({ records: [{ id: "a", value }, { id: "b" }], next_after: "b" });
    expect(await list("b")).toMatchObject({ records: [{ id: "c" }], next_after: null });
  });

  it("tell a client that asked of every change", async () => {
    const told: unknown[] = [];
    const listener = await connectClient(daemon, ({ method, params }) => told.push([method, params]));
    await listener.call("subscribe_records");
    await app.call("records_put", { ...draft, value });
    daemon.context.notices.publish({ type: "tools" });
    const changed = { ...draft, version: 1, created_at: expect.any(Number) };
    await vi.waitFor(() =>
      expect(told).toEqual([
        ["notifications/runtime/record_changed", changed],
        ["notifications/tools/list_changed", undefined],
      ]),
    );
    listener.client.close();
  });
});

describe("sync", () => {
  const ids = (page: Record<string, unknown>) => (page.records as { id: string }[]).map(({ id }) => id);

  it("gives everything first, then what changed since", async () => {
    const session = insertSession(daemon.context.database);
    for (const id of ["a", "b", "gone"]) await app.call("records_put", { collection: "drafts", id, value });
    await app.call("records_delete", { collection: "drafts", id: "gone", if_version: 1 });
    daemon.context.records.put("_internal", "x", value);

    const first = await app.call("sync", { limit: 2 });
    expect(first).toMatchObject({ reset: true, next: expect.any(String), store_id: expect.any(String) });
    expect(first.sessions).toMatchObject([{ session_id: session, last_seq: 0, truncated_through: null }]);
    const rest = await app.call("sync", { limit: 500, after: first.next });
    expect([...ids(first), ...ids(rest)]).toEqual(["a", "b"]);
    expect(rest).toMatchObject({ reset: false, next: null });

    await app.call("records_delete", { collection: "drafts", id: "a", if_version: 1 });
    daemon.context.database.prepare("DELETE FROM sessions WHERE id = ?").run(session);
    const changes = await app.call("sync", { since: rest.cursor });
    expect(changes).toMatchObject({
      reset: false,
      records: [{ collection: "drafts", id: "a", value: null, version: 2 }],
      deleted_sessions: [session],
    });
    expect(await app.call("sync", { since: changes.cursor })).toMatchObject({
      records: [],
      cursor: changes.cursor,
    });
    // The cursor of another store.
    expect(await app.call("sync", { since: 1_000_000 })).toMatchObject({ reset: true });
  });
});

describe("the event socket", () => {
  function openSocket(headers: Record<string, string> = {}) {
    const frames: SocketServerMessage[] = [];
    const socket = new WebSocket(runtimeSocketUrl(daemon.url), { headers });
    socket.on("message", (data) => frames.push(JSON.parse(String(data))));
    const closed = new Promise((resolve) => socket.on("close", resolve));
    const say = (frame: object) => socket.send(JSON.stringify(frame));
    const authenticated = new Promise<void>((resolve) => {
      socket.on("open", () => {
        say({ type: "auth", token: daemon.token });
        resolve();
      });
    });
    socket.on("error", () => {});
    return { frames, socket, closed, say, authenticated };
  }
  const seqs = (frames: readonly SocketServerMessage[]) =>
    frames.flatMap((frame) => (frame.type === "event" ? [frame.seq] : []));

  it("replays a session from any event on, and misses none that happens meanwhile", async () => {
    const { database, notices } = daemon.context;
    const session_id = insertSession(database);
    insertTextEvents(database, session_id, 2000);
    const { frames, say, authenticated, socket } = openSocket();
    await authenticated;
    say({ type: "subscribe", session_id, after_seq: 100 });
    await vi.waitFor(() => expect(seqs(frames).length).toBeGreaterThan(0));
    for (let count = 0; count < 50; count++) {
      for (const event of insertTextEvents(database, session_id, 1))
        notices.publish({ type: "event", session_id, event });
      if (count % 10 === 0) await sleep(1);
    }
    await vi.waitFor(() => expect(seqs(frames).at(-1)).toBe(2050));
    expect(seqs(frames)).toEqual(Array.from({ length: 1950 }, (_, index) => index + 101));
    socket.close();
  });

  it("sends of the rest only what was asked for", async () => {
    const { frames, say, authenticated, socket } = openSocket();
    await authenticated;
    await vi.waitFor(() => expect(frames).toEqual([{ type: "ready" }]));
    await app.call("records_put", { ...draft, value });
    say({ type: "subscribe_records" });
    say({ type: "subscribe", session_id: `ses_${newUuidV7()}`, after_seq: 0 });
    say({ type: "sing" });
    await vi.waitFor(() => expect(frames.length).toBe(3));
    await app.call("records_put", { ...draft, value });
    await vi.waitFor(() => expect(frames.length).toBe(4));
    expect(frames.slice(1)).toEqual([
      expect.objectContaining({ type: "error", code: "session_not_found" }),
      expect.objectContaining({ type: "error", code: "invalid_params" }),
      { type: "record", ...draft, version: 2, created_at: expect.any(Number) },
    ]);
    socket.close();
  });

  it("closes on strangers", async () => {
    const stranger = openSocket({ origin: "https://example.com" });
    await stranger.closed;
    expect(stranger.frames).toEqual([]);
    const socket = new WebSocket(runtimeSocketUrl(daemon.url));
    socket.on("open", () => socket.send('{"type":"auth","token":"guess"}'));
    expect(await new Promise((resolve) => socket.on("close", resolve))).toBe(4401);
  });
});
