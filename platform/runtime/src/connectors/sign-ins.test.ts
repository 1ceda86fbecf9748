import "../../../services/src/node-20";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { ConnectorEntry, ConnectorSignInState } from "@mivo/shared/connectors/store";
import Provider from "oidc-provider";
import { expect, it } from "vitest";
import { openBrowser } from "../../../services/src/testing";
import { type Daemon, startDaemon } from "../daemon/start-daemon";
import { connectClient } from "../testing";
import { greetOverHttp } from "./testing";

const TOKEN_SECONDS = 4;

/** Greets those who have signed in, which takes no more than a visit of its sign-in page. */
async function startSite() {
  const server = createServer();
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const resource = `${origin}/mcp`;
  const provider = new Provider(origin, {
    interactions: { url: (_ctx, { uid }) => `/interaction/${uid}` },
    scopes: ["openid", "offline_access", "tools"],
    issueRefreshToken: async () => true,
    findAccount: (_ctx, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
    async loadExistingGrant({ oidc }) {
      const { client, session } = oidc;
      const grant = new oidc.provider.Grant({
        clientId: client?.clientId ?? "",
        accountId: session?.accountId ?? "",
      });
      grant.addOIDCScope("openid offline_access tools");
      grant.addResourceScope(resource, "tools");
      await grant.save();
      return grant;
    },
    features: {
      devInteractions: { enabled: false },
      registration: { enabled: true },
      resourceIndicators: {
        enabled: true,
        getResourceServerInfo: () => ({
          ...{ scope: "tools", accessTokenFormat: "opaque", accessTokenTTL: TOKEN_SECONDS },
        }),
      },
    },
  });
  const greet = greetOverHttp();
  const signIn = provider.callback();
  server.on("request", async (request, response) => {
    const path = request.url ?? "";
    if (path.startsWith("/interaction/")) {
      await provider.interactionFinished(request, response, { login: { accountId: "ada" }, consent: {} });
    } else if (path === "/.well-known/oauth-protected-resource/mcp") {
      response.writeHead(200, { "content-type": "application/json" });
      response.end(
        JSON.stringify({ resource, authorization_servers: [origin], scopes_supported: ["tools"] }),
      );
    } else if (path === "/mcp") {
      const token = await provider.AccessToken.find(
        (request.headers.authorization ?? "").slice("Bearer ".length),
      );
      if (token?.isValid) await greet(request, response);
      else response.writeHead(401, { "www-authenticate": "Bearer" }).end();
    } else await signIn(request, response);
  });
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  return { origin, resource, close };
}

it("signs in to a connector's service, and renews the sign-in", async () => {
  const directory = mkdtempSync(join(tmpdir(), "mivo-sign-ins-"));
  const site = await startSite();
  const daemon = (await startDaemon({ directory })) as Daemon;
  try {
    const { call } = await connectClient(daemon);
    const account = { organization_id: "o", user_id: "u" };
    await call("local_account", { action: { kind: "select", account, if_version: 0 } });
    const definition = { name: "Greeter", transport: { type: "http", url: site.resource } };
    const connector = { kind: "add", account_version: 1, definition };
    const added = await call("runtime_admin", { action: "connector_store", connector });
    const { id } = (added.result as { entry: ConnectorEntry }).entry;
    const ask = async (kind: string, more: object = {}) => {
      const sign_in = { id, account_version: 1, kind, ...more };
      return (await call("runtime_admin", { action: "connector_sign_in", sign_in }))
        .result as ConnectorSignInState;
    };

    expect(await ask("status")).toEqual({ state: "signed_out" });
    const started = await ask("start", { app: "mivo" });
    expect(await ask("status")).toEqual({ state: "pending" });
    const address = started.state === "pending" ? (started.authorization_url ?? "") : "";
    const { url } = await openBrowser(site.origin)(address);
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
      const place = { session: "s", chat, cwd: directory, signal: new AbortController().signal, waits() {} };
      const forStart = await connectors.forStart(place);
      connectors.started("s", chat, forStart, []);
      return forStart;
    };
    const first = await start();
    expect(first).toMatchObject({
      leftOut: [],
      servers: [{ way: { headers: { Authorization: expect.any(String) } } }],
    });
    expect(connectors.haveChanged("s", chat)).toBe(false);
    await sleep(TOKEN_SECONDS * 1000);
    expect(connectors.haveChanged("s", chat)).toBe(true);
    const second = await start();
    expect(second.leftOut).toEqual([]);
    expect(second.servers).not.toEqual(first.servers);

    expect(await ask("sign_out")).toEqual({ state: "signed_out" });
    expect(await start()).toMatchObject({ servers: [], leftOut: [{ reason: "sign_in_expired" }] });
    expect(readdirSync(join(directory, "secrets"))).toEqual(["key"]);
  } finally {
    await daemon.stop();
    site.close();
    rmSync(directory, { recursive: true, force: true });
  }
});
