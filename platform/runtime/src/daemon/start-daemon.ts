import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { processStart } from "@mivo/node/process-start";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { clearProgramFolders } from "../connectors/door";
import type { RuntimeContext } from "../context";
import { clearTemporaryFolders } from "../folders/temporary-folder";
import { finishRemovals } from "../lifecycle/lifecycle";
import { createLimitCompiler } from "../limit-patterns/compile-limits";
import { createNotices } from "../notices";
import { createPhoneCalls } from "../phone-calls/phone-calls";
import { relayUrl } from "../relay/configuration";
import { createRelayLink } from "../relay/link";
import { createTokens, newToken, ownerProof, ownerToken, PAGE_ORIGINS, pathOf } from "../runtime/access";
import { createLog, errorText } from "../runtime/log";
import { reportHelpers } from "../sessions/team";
import { lockFolder } from "../store/folder-lock";
import { openStore } from "../store/store";
import { TOOLS } from "../tools";
import { RUNTIME_VERSION } from "../version";
import { createMapTiles } from "../views/map-tiles";
import { createViews } from "../views/views";
import { createContext } from "./create-context";
import { removeDaemonRecord, writeDaemonRecord } from "./daemon-record";
import { createDesktopServices } from "./desktop-services";
import { serveEventSocket } from "./event-socket";
import { createMcpServer } from "./mcp-server";
import { createRoutes } from "./routes";

/** What the application that the daemon works for tells it, and nobody else may read. */
export interface StartSecrets {
  /** Proves who that application is. */
  readonly ownerKey: string;
  /** Where it takes phone calls. */
  readonly phoneCallHost?: PrivateEndpointAddress | undefined;
}

interface DaemonOptions extends Partial<StartSecrets> {
  readonly directory: string;
  readonly environment?: Readonly<Record<string, string | undefined>>;
  readonly now?: () => number;
  /** Called once the daemon has stopped because someone asked it to over HTTP. */
  readonly onStopped?: () => void;
}

/** How a daemon is reached, and the key to it. */
export interface DaemonAddress {
  readonly url: string;
  readonly token: string;
}

export interface Daemon extends DaemonAddress {
  readonly context: RuntimeContext;
  stop(): Promise<void>;
}

/** Starts the daemon of a Runtime folder in this process; null when the folder already has one. */
export async function startDaemon(options: DaemonOptions): Promise<Daemon | null> {
  const { directory, environment = process.env, now = Date.now, onStopped } = options;
  const { ownerKey = newToken(), phoneCallHost } = options;
  const unlock = lockFolder(directory);
  if (!unlock) return null;
  try {
    return await startLocked({ directory, ownerKey, phoneCallHost, environment, now, onStopped, unlock });
  } catch (error) {
    unlock();
    throw error;
  }
}

async function startLocked({
  directory,
  ownerKey,
  phoneCallHost,
  environment,
  now,
  onStopped,
  unlock,
}: Required<Omit<DaemonOptions, "onStopped" | "phoneCallHost">> & {
  readonly phoneCallHost: PrivateEndpointAddress | undefined;
  readonly onStopped: (() => void) | undefined;
  readonly unlock: () => void;
}): Promise<Daemon> {
  const log = createLog(directory, now);
  const database = openStore(directory);
  const started_at = new Date(now()).toISOString();
  const seed = newToken();
  const watchKey = newToken();
  const token = ownerToken(ownerKey, seed);
  const tokens = createTokens(token);
  const notices = createNotices((error) =>
    log("error", "A notice was not taken", { error: errorText(error) }),
  );
  const desktop = createDesktopServices(directory, started_at, environment.MIVO_SYSTEM_PROXY_PAC ?? "DIRECT");
  let url = "";
  let port = 0;

  const context = createContext({
    directory,
    database,
    notices,
    desktop: desktop.services,
    now,
    log,
    environment,
    tokens,
    origin: () => url,
  });
  const views = createViews({
    context,
    ownerKey,
    origin: () => url,
    embedders: PAGE_ORIGINS,
    mapTiles: createMapTiles(environment.RUNTIME_MAP_TILES),
  });
  const mcp = createMcpServer(context, TOOLS);
  const phoneCalls = createPhoneCalls(directory, phoneCallHost ?? null);
  const relay = createRelayLink(context, relayUrl(directory, environment), () => ({
    origin: url,
    token: tokens.elsewhere,
  }));

  const answer = createRoutes({
    context,
    tokens,
    watchKey,
    views,
    mcp,
    phoneCalls,
    relay,
    desktop,
    origin: () => url,
    health: (challenge) => ({
      pid: process.pid,
      started_at,
      version: RUNTIME_VERSION,
      telemetry_off: true,
      ...(challenge && { proof: ownerProof(token, challenge, port) }),
    }),
    async stop() {
      await stop();
      onStopped?.();
    },
  });

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      // What follows the first part of a path may be a key.
      const path = pathOf(request).split("/", 2).join("/");
      log("error", "A request failed", { path, error: errorText(error) });
      if (!response.headersSent) response.writeHead(500);
      response.end();
    });
  });
  // Calls may wait for a person for as long as they like.
  server.requestTimeout = 0;
  // Clients end idle connections themselves: a call that meets this server's own end of one would be lost.
  server.keepAliveTimeout = 0;
  const socket = serveEventSocket(server, context, tokens);

  let stopCompiling = () => {};
  let stopping: Promise<void> | undefined;
  const stop = () => {
    stopping ??= (async () => {
      log("info", "The Runtime is stopping");
      removeDaemonRecord(directory);
      server.close();
      socket.close();
      relay.stop();
      stopCompiling();
      context.proposals.stop();
      context.schedules.stop();
      context.learning.stop();
      context.limitResumes.stop();
      context.chatSearch.stop();
      context.continuations.stop();
      await context.sessions.stop();
      await context.harnesses.stop();
      await context.connectors.stop();
      await mcp.close();
      context.attachments.stop();
      await context.marketplace.installs.stop();
      server.closeAllConnections();
      database.close();
      unlock();
    })();
    return stopping;
  };

  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });
  port = (server.address() as AddressInfo).port;
  url = `http://127.0.0.1:${port}`;
  context.harnesses.start();
  context.attachments.start();
  reportHelpers(context);
  await context.sessions.start();
  context.continuations.start();
  void finishRemovals(context);
  const clearings = [clearTemporaryFolders(context.environment, now()), clearProgramFolders(context)];
  Promise.all(clearings).catch((error: unknown) =>
    log("warn", "Files stay that nobody needs", { error: errorText(error) }),
  );
  context.proposals.start();
  const compiler = createLimitCompiler(context);
  stopCompiling = compiler.stop;
  compiler.start();
  context.schedules.start();
  context.learning.start();
  context.limitResumes.start();
  context.chatSearch.start();
  const process_start = processStart(process.pid) ?? undefined;
  writeDaemonRecord(directory, {
    pid: process.pid,
    started_at,
    process_start,
    port,
    watch_key: watchKey,
    seed,
  });
  log("info", "The Runtime has started", { pid: process.pid, port, version: RUNTIME_VERSION });
  return { url, token, context, stop };
}
