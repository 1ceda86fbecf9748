/*
 * Checks how connection attempts are shared, repeated and held back while Mivo quits. The first
 * tests go through the registered channels, as a page would, and the later ones call the store and
 * the connector directly. Mocked connects stand for the daemon, and lists of spans or steps record
 * the order of events.
 */
import type { ConnectionResult } from "@mivo/shared/bridge/contract";
import { expect, it, vi } from "vitest";
import { registerConnectionIpc, registerConnectionProgressIpc } from "./connection-channels";
import { createConnectionStore, createRuntimeConnector, followReconnects } from "./connection-store";
import { testChannels } from "./testing";

const CONNECTION = { url: "http://127.0.0.1:4123", token: "t" };
const FAILURE = { error: "mivo was not found" };

it("connects once however many pages ask, and again only when asked to", async () => {
  const results: ConnectionResult[] = [FAILURE, CONNECTION];
  const connect = vi.fn(async () => results.shift() ?? FAILURE);
  const spans: string[] = [];
  const store = createConnectionStore(connect, (name) => (outcome) => spans.push(`${name} ${outcome}`));
  const client = { reconnect: vi.fn() };
  const { channels, call } = testChannels();
  registerConnectionIpc(channels, followReconnects(store, client));
  registerConnectionProgressIpc(channels, () => "waiting_for_credentials");

  // All three join the attempt that the store began at its creation, so both reconnects get its
  // failure too.
  const asked = [call("mivo:connection"), call("mivo:reconnect"), call("mivo:reconnect")];
  expect(await Promise.all(asked)).toEqual([FAILURE, FAILURE, FAILURE]);
  expect(await call("mivo:connection")).toEqual(FAILURE);
  expect(connect).toHaveBeenCalledTimes(1);

  // The two reconnects above each renewed the client already; only the next one is to be counted.
  client.reconnect.mockClear();
  expect(await call("mivo:reconnect")).toEqual(CONNECTION);
  expect(client.reconnect).toHaveBeenCalledTimes(1);
  expect(await call("mivo:connection")).toEqual(CONNECTION);
  // One span for each attempt, not for each request: six requests made two.
  expect(spans).toEqual(["desktop.runtime.connect error", "desktop.runtime.connect success"]);
  expect(await call("mivo:connection-progress")).toBe("waiting_for_credentials");
});

it("gives the connection to no other page", async () => {
  const { channels, call } = testChannels();
  registerConnectionIpc(
    channels,
    createConnectionStore(async () => CONNECTION),
  );
  // A top frame, so it is its address alone that gets it refused.
  const frame = { url: "https://example.test/", parent: null };
  await expect(call("mivo:connection", undefined, frame)).rejects.toThrow("mivo://app pages only");
});

it("starts anew after an attempt that threw", async () => {
  const connect = vi.fn<() => Promise<ConnectionResult>>().mockRejectedValueOnce(new Error("fault"));
  connect.mockResolvedValue(CONNECTION);
  const store = createConnectionStore(connect);
  // The store keeps the rejected promise for `current`, yet no longer counts as connecting, so
  // `reconnect` may start again.
  await expect(store.current()).rejects.toThrow("fault");
  expect(await store.reconnect()).toEqual(CONNECTION);
});

it("has the proxy looked up before a connect and told after it, and connects no more once Mivo quits", async () => {
  const steps: string[] = [];
  let isQuitting = false;
  let decided = Promise.resolve(false);
  const connector = createRuntimeConnector(
    async () => {
      steps.push("connect");
      return CONNECTION;
    },
    async () => void steps.push(`proxy for ${connector.connection()?.url ?? "nobody"}`),
    { isQuitting: () => isQuitting, goesOn: () => decided },
  );
  expect(await connector.connect()).toEqual(CONNECTION);
  // The old connection is cleared before the first lookup, hence "nobody". `splice(0)` also
  // empties the list for the check below.
  expect(steps.splice(0)).toEqual(["proxy for nobody", "connect", `proxy for ${CONNECTION.url}`]);
  isQuitting = true;
  expect(await connector.connect()).toEqual({ error: "Mivo is quitting" });
  // The connector still holds the earlier connection but hides it while Mivo quits.
  expect(connector.connection()).toBeUndefined();
  expect(steps).toEqual([]);
  // Everything had stopped for an update that came to nothing.
  decided = Promise.resolve(true).finally(() => {
    // Runs before `decided` settles, so the connector's second look at `isQuitting`, after the
    // proxy lookup, finds false.
    isQuitting = false;
  });
  expect(await connector.connect()).toEqual(CONNECTION);
});
