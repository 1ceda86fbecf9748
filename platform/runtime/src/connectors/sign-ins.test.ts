import "../../../services/src/node-20";
import { mkdtempSync, readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ConnectorEntry, ConnectorSignInState } from "@mivo/shared/connectors/store";
import { afterEach, beforeEach, expect, it } from "vitest";
import { openBrowser } from "../../../services/src/testing";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { connectClient, removeFolder, type TestClient } from "../daemon/testing";
import { writeSecret } from "../secrets/secret-files";
import { greetOverHttp } from "./testing";
import { startSignInSite } from "./testing-sign-in";

const HOUR = 3_600_000;

const account = { organization_id: "o", user_id: "u" };
let directory: string;
let daemon: Daemon;
let call: TestClient["call"];
let later: number;

beforeEach(async () => {
  directory = mkdtempSync(join(tmpdir(), "mivo-sign-ins-"));
  later = 0;
  daemon = (await startDaemon({ directory, now: () => Date.now() + later })) as Daemon;
  ({ call } = await connectClient(daemon));
  await call("local_account", { action: { kind: "select", account, if_version: 0 } });
});
afterEach(async () => {
  await daemon.stop();
  await removeFolder(directory);
});

/** Adds the connector at an address, and gives the way to ask for its sign-in. */
async function add(url: string) {
  const definition = { name: "Greeter", transport: { type: "http", url } };
  const connector = { kind: "add", account_version: 1, definition };
  const added = await call("runtime_admin", { action: "connector_store", connector });
  const { id } = (added.result as { entry: ConnectorEntry }).entry;
  const ask = async (kind: string, more: object = {}) => {
    const sign_in = { id, account_version: 1, kind, ...more };
    return (await call("runtime_admin", { action: "connector_sign_in", sign_in }))
      .result as ConnectorSignInState;
  };
  return { id, ask };
}

const pageOf = (started: ConnectorSignInState) =>
  started.state === "pending" ? (started.authorization_url ?? "") : "";

it("asks for a new sign-in where this version cannot read the last one", async () => {
  const { id, ask } = await add("https://example.com/mcp");
  writeSecret(directory, `connector_sign_in_${id}`, "{}");
  expect(await ask("status")).toEqual({ state: "signed_out" });
});

it("signs in to a service without metadata, and to none that names another one", async () => {
  const named = "https://bank.example";
  const [old, ...impostors] = await Promise.all([
    startSignInSite(greetOverHttp(), { hasMetadata: false }),
    startSignInSite(greetOverHttp(), { named }),
    startSignInSite(greetOverHttp(), { named, hasMetadata: false }),
    startSignInSite(greetOverHttp(), { named, hasMetadata: false, ownName: true }),
  ]);
  const bank = await startSignInSite(greetOverHttp());
  impostors.push(await startSignInSite(greetOverHttp(), { signsInAt: bank.origin }));
  // Many leave it to a company that does nothing else.
  const guest = await startSignInSite(greetOverHttp(), { signsInAt: old.origin });
  try {
    for (const { resource } of [old, guest]) {
      const { ask } = await add(resource);
      const { url } = await openBrowser(old.origin)(pageOf(await ask("start")));
      await fetch(url);
      expect(await ask("status")).toEqual({ state: "signed_in" });
    }
    for (const { resource } of impostors) {
      const refusal = { data: { code: "invalid_state", details: { quiet: true } } };
      await expect((await add(resource)).ask("start")).rejects.toMatchObject(refusal);
    }
  } finally {
    for (const site of [old, guest, bank, ...impostors]) site.close();
  }
});

it("signs in to a connector's service, and renews the sign-in", async () => {
  const site = await startSignInSite(greetOverHttp());
  try {
    const { id, ask } = await add(site.resource);
    expect(await ask("status")).toEqual({ state: "signed_out" });
    const started = await ask("start", { app: "mivo" });
    expect(await ask("status")).toEqual({ state: "pending" });
    const { url } = await openBrowser(site.origin)(pageOf(started));
    expect(await (await fetch(url)).text()).toContain("mivo://return?to=connector");
    expect(await ask("status")).toEqual({ state: "signed_in" });
    // The same answer means nothing a second time.
    expect(await (await fetch(url)).text()).not.toContain("mivo://");

    const chat = { id: "chat", coworker_id: "ada", project_id: null, ...account };
    const { connectors } = daemon.context;
    const scope = { kind: "chat" as const, id: chat.id };
    await connectors.answer({
      kind: "set_scope",
      account_version: 1,
      connector_id: id,
      scope,
      if_version: 0,
      enabled: true,
    });
    const start = async () => {
      const place = {
        session: "s",
        app: "claude" as const,
        chat,
        cwd: directory,
        signal: new AbortController().signal,
        waits() {},
      };
      const forStart = await connectors.forStart(place);
      connectors.started("s", chat, forStart, new Map(), []);
      return forStart;
    };
    const first = await start();
    expect(first).toMatchObject({
      leftOut: [],
      servers: [{ way: { headers: { Authorization: expect.any(String) } } }],
    });
    expect(connectors.haveChanged("s", chat)).toBe(false);
    later = HOUR;
    expect(connectors.haveChanged("s", chat)).toBe(true);
    const second = await start();
    expect(second.leftOut).toEqual([]);
    expect(second.servers).not.toEqual(first.servers);

    expect(await ask("sign_out")).toEqual({ state: "signed_out" });
    expect(await start()).toMatchObject({ servers: [], leftOut: [{ reason: "sign_in_expired" }] });
    expect(readdirSync(join(directory, "secrets"))).toEqual(["key"]);
  } finally {
    site.close();
  }
});
