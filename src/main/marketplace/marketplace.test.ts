/*
 * Tests strict JSON decoding and request paths as plain functions, the client against a real HTTP
 * server on the local machine, and the export flow over mocked tool and marketplace calls. The
 * client tests share one server and swap its answer handler, while the reports are collected in an
 * array that starts empty for each test. Promises resolved by hand let a test act while a request
 * is still under way.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { MarketplaceAction } from "@mivo/shared/marketplace/contract";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { newUuidV7 } from "@mivo/shared/runtime/protocol/ids";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { observeHandledErrors } from "../process/errors";
import { createMarketplaceClient, marketplaceRequestPath } from "./client";
import { runMarketplaceExport } from "./export";
import { decodeStrictJson } from "./strict-json";

const listing_id = `listing_${newUuidV7()}`;
const version_id = `version_${newUuidV7()}`;
const submission_id = newUuidV7();

describe("strict JSON", () => {
  const decode = (text: string) => decodeStrictJson(new TextEncoder().encode(text));

  // None of these repeats a name within one object: the same name stands at different depths,
  // equal texts stand in an array, and quotes and backslashes are escaped. The last is a complete
  // surrogate pair.
  it.each([
    '{"a":{"a":1},"b":[{"a":1},{"a":[]}],"c":"a\\\\","d":"\\"a\\":"}',
    '["a","a"]',
    '"\\ud83d\\ude00"',
  ])("takes %s", (text) => expect(decode(text)).toEqual(JSON.parse(text)));

  it.each(['{"a":1,"b":{},"a":2}', '{"a":1,"\\u0061":2}', '["\\ud83d"]', '{"\\ude00":1}', "\ufeff{}", "{"])(
    "refuses %s",
    (text) => expect(() => decode(text)).toThrow(),
  );
});

// Parameters come in the order set by the code, not by the request: kind is given first here and
// comes out last. With none given, the question mark stays.
it.each<[MarketplaceAction, string]>([
  [{ action: "connectors" }, "/connectors/directory?"],
  [
    { action: "connectors", query: "a b", cursor: "3", local: true },
    "/connectors/directory?q=a+b&cursor=3&local=1",
  ],
  [{ action: "connector_avatar", registry_id: "a/b" }, "/connectors/directory/avatar?id=a%2Fb"],
  [
    { action: "list", query: { kind: "skill", limit: 5, q: "ä" } },
    "/marketplace/listings?limit=5&q=%C3%A4&kind=skill",
  ],
])("asks for %o at %s", (request, path) => expect(marketplaceRequestPath(request)).toEqual({ path }));

describe("the client", () => {
  let server: Server;
  // The server looks this up at each request, so a test can replace it while the server is
  // listening.
  let answer: (request: IncomingMessage, response: ServerResponse) => void;
  let reports: unknown[];
  beforeAll(async () => {
    server = createServer((request, response) => answer(request, response));
    // Port 0 has the system pick a free port, which open then reads from the address.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  });
  afterAll(() => {
    // Connections kept alive or left unanswered would otherwise hold up the close.
    server.closeAllConnections();
    server.close();
  });
  beforeEach(() => {
    reports = [];
  });
  // Stands here and not in the one test that fakes timers, so that real ones return even when that
  // test fails.
  afterEach(() => void vi.useRealTimers());

  // Each call makes a client with its own requests under way. A null token is kept as it is,
  // because the default replaces only undefined.
  const open = (token: string | null = "token") =>
    createMarketplaceClient({
      base: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      fetch,
      token: async () => token,
      submission: false,
      report: (error, detail) => reports.push([String(error), detail]),
    });
  const ask = (request: object, client = open()) =>
    client.request({ request_id: crypto.randomUUID(), request });
  const reply =
    (status: number, body: string | Uint8Array, headers: Record<string, string> = {}) =>
    (_: IncomingMessage, response: ServerResponse) =>
      void response.writeHead(status, headers).end(body);
  const status = { action: "status", submission_id };
  const download = { action: "download", listing_id, version_id };

  it("gives what the service answers, and nothing that is not as agreed", async () => {
    const list = { items: [], next_cursor: null };
    answer = (request, response) => {
      expect(request.headers.authorization).toBe("Bearer token");
      response.end(JSON.stringify(list));
    };
    expect(await ask({ action: "list", query: {} })).toEqual({ ok: true, value: list });
    // The body that suits a list does not suit a status, so this fails at the schema stage despite
    // HTTP status 200. The list before it left no report.
    expect(await ask(status)).toEqual({ ok: false, error: "invalid_response" });
    expect(reports).toEqual([
      [
        "Error: Marketplace request failed",
        {
          marketplace_action: "status",
          failure_stage: "schema",
          failure_kind: "invalid_response",
          http_status: 200,
        },
      ],
    ]);
  });

  // The last column counts the reports. A refusal by the service or by the size cap gives none,
  // while HTML fails the JSON decoding and gives one.
  it.each([
    ["a refusal", reply(404, '{"error":"not_found"}'), { error: "not_found" }, 0],
    ["a page for people", reply(404, "<html>"), { error: "invalid_response" }, 1],
    [
      "too much",
      reply(200, "", { "content-length": "262145" }),
      { error: "value_too_large", observed: 262_145, cap: 262_144 },
      0,
    ],
    [
      "too much without saying so",
      (_: IncomingMessage, response: ServerResponse) => {
        // Two writes make 400,000 bytes with no declared length, so only the counting can notice
        // the cap. The expectation leaves out observed, which depends on how the chunks arrive.
        response.write("x".repeat(200_000));
        response.end("x".repeat(200_000));
      },
      { error: "value_too_large", cap: 262_144 },
      0,
    ],
  ])("passes on %s", async (_, serve, error, reported) => {
    answer = serve;
    expect(await ask(status)).toMatchObject({ ok: false, ...error });
    expect(reports).toHaveLength(reported);
  });

  it("downloads an archive of the right type only", async () => {
    // These bytes are no real gzip data; the client judges the archive by its content-type header
    // alone.
    const bytes = new Uint8Array([1, 2, 3]);
    answer = reply(200, bytes, { "content-type": "application/gzip" });
    const value = { bytes, filename: `${version_id}.tar.gz`, content_type: "application/gzip" };
    expect(await ask(download)).toEqual({ ok: true, value });
    answer = reply(200, bytes, { "content-type": "text/html" });
    expect(await ask(download)).toEqual({ ok: false, error: "invalid_response" });
  });

  it("is cancelled by its id or for all, and gives up in time", async () => {
    let asked = () => {};
    // Signals that the request has arrived but sends no answer, so it stays open until it is
    // cancelled or times out.
    answer = () => asked();
    const client = open();
    const request_id = crypto.randomUUID();
    const arrived = new Promise<void>((resolve) => {
      asked = resolve;
    });
    const first = client.request({ request_id, request: status });
    // Makes sure that the cancel below meets a fetch under way and not a request still to be sent.
    await arrived;
    expect(await client.request({ request_id, request: status })).toEqual({ ok: false, error: "conflict" });
    const cancelled = { ok: true, value: { cancelled: true } };
    expect(await client.request({ request_id, cancel: true })).toEqual(cancelled);
    expect(await first).toEqual({ ok: false, error: "cancelled" });
    const second = ask(status, client);
    // There is no wait before this: the client registers a request synchronously, so the reset
    // reaches it even before its token has come.
    client.reset();
    expect(await second).toEqual({ ok: false, error: "cancelled" });
    expect(reports).toEqual([]);

    // Only these two are faked, so that network traffic goes on as usual. It has to come before
    // the third request, whose timer would otherwise be a real one.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const third = ask(status, client);
    await vi.advanceTimersByTimeAsync(5000);
    expect(await third).toEqual({ ok: false, error: "timeout" });
    expect(reports).toMatchObject([["Error: Marketplace request timeout", { failure_kind: "timeout" }]]);
  });

  it("refuses by itself what needs no service", async () => {
    expect(await ask(status, open(null))).toEqual({ ok: false, error: "unauthorized" });
    expect(await ask({ action: "list", query: { limit: 51 } })).toEqual({
      ok: false,
      error: "invalid_params",
    });
  });
});

describe("publishing", () => {
  const item = { kind: "skill", id: "task1" } as const;
  const owner = { user_id: "ada", organization_id: "o" };
  const platform = {
    state: "platform",
    exchange_id: crypto.randomUUID(),
    request: { action: "status", submission_id },
  };
  const recover = { action: "recover", item };
  afterEach(() => observeHandledErrors(async () => {}));

  // Hands out the results in order, one for each tool call. Each call first awaits wait, with
  // which a test can hold a flow open.
  function flow(results: readonly object[], wait: Promise<unknown> = Promise.resolve()) {
    const left = [...results];
    const callTool = vi.fn(async (_: object) => {
      await wait;
      return { structuredContent: { result: left.shift() } };
    });
    const marketplace = vi.fn(async () => ({ ok: false, error: "not_found" }) as const);
    return {
      ...runMarketplaceExport({ owner: () => owner, tools: callerOver({ callTool }), marketplace }),
      callTool,
      marketplace,
    };
  }

  it("asks the marketplace for the Runtime, twice at most", async () => {
    const done = flow([platform, { state: "changed" }]);
    expect(await done.request(recover)).toEqual({ state: "changed" });
    // The second tool call brings the marketplace's refusal back under the exchange id of the
    // first result.
    expect(done.callTool.mock.calls[1]?.[0]).toMatchObject({
      arguments: {
        owner,
        request: {
          action: "observe",
          exchange_id: platform.exchange_id,
          reply: { ok: false, error: "not_found" },
        },
      },
    });
    // Three platform results use up the three tool calls. Requests follow the first two only, and
    // the third ends the flow.
    const endless = flow([platform, platform, platform]);
    expect(await endless.request(recover)).toEqual({ state: "failed", error: "invalid_response" });
    expect(endless.marketplace).toHaveBeenCalledTimes(2);
  });

  it("does one thing at a time with an item, and stops when the account changes", async () => {
    // The promise executor below runs at once, so this is already the real resolve when the first
    // request is made.
    let go = (_?: unknown) => {};
    const { request, reset } = flow(
      [{ state: "changed" }],
      new Promise((resolve) => {
        go = resolve;
      }),
    );
    const first = request(recover);
    // Both requests wait for the owner in turn, so the first has made its entry by the time the
    // second looks. A recover starts as busy, not pending.
    expect(await request(recover)).toEqual({ state: "busy" });
    // The tool call is still held back here, so its result comes after the change and is given up
    // for cancelled.
    reset();
    go();
    expect(await first).toEqual({ state: "failed", error: "cancelled" });
  });
});
