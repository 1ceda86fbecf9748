import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { PHONE_CALLS_PATH } from "@mivo/shared/phone/relayed";
import type { PrivateEndpointAddress } from "@mivo/shared/runtime/private-endpoint";
import { MAX_EDIT_BASE64 } from "@mivo/shared/runtime/views";
import { createMachinePolicy } from "../account/machine-policy";
import { createAiAccounts } from "../ai-accounts/ai-accounts";
import { createMembership } from "../ai-accounts/membership";
import { createAttachments } from "../attachments/attachments";
import { createComputerUse } from "../computer-use/computer-use";
import { SCREEN_PATH, serveScreen } from "../computer-use/screen-server";
import { createConnectors } from "../connectors/connectors";
import type { RuntimeContext } from "../context";
import { createContinuations } from "../continuation/continuations";
import { createWorkFolders } from "../folders/work-folders";
import { createHarnesses } from "../harness/create-harnesses";
import { appEnvironment } from "../harness/environment";
import { createLearning } from "../learning/learning";
import { createBindingLimits } from "../limits/binding-limits";
import { createLimitCompiler } from "../limits/compile-limits";
import { createMarketplace } from "../marketplace/marketplace";
import { createNotices } from "../notices";
import { createPhoneCalls } from "../phone-calls/phone-calls";
import { createProposals } from "../proposals/proposals";
import { createRecords } from "../records/records";
import { createRelayLink } from "../relay/link";
import { createSchedules } from "../schedules/schedules";
import { createChatSearch } from "../search/chat-search";
import { createKeychain } from "../secrets/keychain";
import { createProjectSecrets } from "../secrets/project-secrets";
import { createSecretValues } from "../secrets/secret-values";
import { createSessions } from "../sessions/create-sessions";
import { reportHelpers } from "../sessions/team";
import { lockFolder } from "../store/folder-lock";
import { openStore } from "../store/store";
import { TOOLS } from "../tools";
import { createLimitResumes } from "../usage-limits/limit-resumes";
import { RUNTIME_VERSION } from "../version";
import { createMapTiles } from "../views/map-tiles";
import { createViews, isViewFilePath, VIEWS_PATH } from "../views/views";
import {
  bearerToken,
  createTokens,
  crossOriginHeaders,
  isFromHere,
  isSentHere,
  newToken,
  ownerProof,
  ownerToken,
  PAGE_ORIGINS,
  pathOf,
  preflightHeaders,
  secretsEqual,
} from "./access";
import { answerHook, GATE_PATH } from "./call-gate";
import { removeDaemonRecord, writeDaemonRecord } from "./daemon-record";
import { createDesktopServices } from "./desktop-services";
import { serveEventSocket } from "./event-socket";
import { createLog, errorText } from "./log";
import { createMcpServer } from "./mcp-server";

const CURRENT_APP_API = 137;
const MAX_MESSAGE_BYTES = 64 * 1024;
/** A tool call may hold a whole file. */
const MAX_CALL_BYTES = 64 * 1024 * 1024;
/** The longest text that can be saved in a view, as Base64, and what goes with it. */
const MAX_VIEWS_BYTES = MAX_EDIT_BASE64 + MAX_MESSAGE_BYTES;
/** Where the person's browser comes back from a connector's sign-in. */
const SIGNED_IN_PATH = "/connectors/signed-in";

interface DaemonOptions {
  readonly directory: string;
  /** The secret of the application that the daemon works for. */
  readonly ownerKey?: string;
  /** Where that application takes phone calls. */
  readonly phoneCallHost?: PrivateEndpointAddress | undefined;
  readonly environment?: Readonly<Record<string, string | undefined>>;
  readonly now?: () => number;
  /** Called once the daemon has stopped because someone asked it to over HTTP. */
  readonly onStopped?: () => void;
}

export interface Daemon {
  readonly url: string;
  readonly token: string;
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

  const records = createRecords(database, notices, now);
  const base = {
    directory,
    database,
    records,
    notices,
    now,
    log,
    workFolders: createWorkFolders(database, directory),
    machinePolicy: createMachinePolicy(directory, database, records),
    projectSecrets: createProjectSecrets(
      { database, records, notices, now, log },
      createSecretValues(directory, createKeychain(environment)),
    ),
    connectors: createConnectors(
      { database, directory, records, notices, desktop: desktop.services, log, now },
      environment,
      () => url + SIGNED_IN_PATH,
      () => context.computerUse.turnedOn(),
    ),
    membership: createMembership(database, records),
    marketplace: createMarketplace({ directory, database, records, now, log }),
    attachments: createAttachments({ directory, database, now, log }),
    desktop: desktop.services,
    // Not named MIVO_..., because the application passes no such variable on.
    appApi: Number(environment.RUNTIME_APP_API) || CURRENT_APP_API,
    signInRetryMs: Number(environment.RUNTIME_SIGN_IN_RETRY_MS) || 60_000,
    limits: createBindingLimits(database, notices),
    environment: appEnvironment(environment),
    coworkerEndpoint(session: string) {
      const own = tokens.forSession(session);
      const gate = url + GATE_PATH + tokens.forGate(session);
      return { url: `${url}/mcp`, token: own, screen: url + SCREEN_PATH, gate };
    },
  };
  // Sessions and AI apps use each other and the rest of the context, but only once the daemon has started.
  const context = base as typeof base & {
    -readonly [Name in
      | "harnesses"
      | "sessions"
      | "computerUse"
      | "continuations"
      | "proposals"
      | "schedules"
      | "learning"
      | "limitResumes"
      | "chatSearch"
      | "aiAccounts"]: RuntimeContext[Name];
  };
  context.harnesses = createHarnesses(context, environment);
  context.sessions = createSessions(context);
  context.computerUse = createComputerUse(context);
  context.continuations = createContinuations(context);
  context.proposals = createProposals(context);
  context.schedules = createSchedules(context);
  context.learning = createLearning(context, Number(environment.RUNTIME_LEARNING_QUIET_MS) || undefined);
  context.chatSearch = createChatSearch(context);
  context.limitResumes = createLimitResumes(context);
  context.aiAccounts = createAiAccounts(context, context.membership, environment);

  const views = createViews({
    context,
    ownerKey,
    origin: () => url,
    embedders: PAGE_ORIGINS,
    mapTiles: createMapTiles(environment.RUNTIME_MAP_TILES),
  });
  const mcp = createMcpServer(context, TOOLS);
  const phoneCalls = createPhoneCalls(directory, phoneCallHost ?? null);
  const relay = createRelayLink(context, () => ({ origin: url, token: tokens.elsewhere }));
  const health = { pid: process.pid, started_at, version: RUNTIME_VERSION, telemetry_off: true };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const pathname = pathOf(request);
    const end = (status: number, body?: object) => {
      response.writeHead(status, body ? { "content-type": "application/json" } : {});
      response.end(body && JSON.stringify(body));
    };
    if (request.method === "GET" && isViewFilePath(pathname) && isSentHere(request)) {
      // The address itself is the key. The page of a view has no origin that could be compared.
      const destination = String(request.headers["sec-fetch-dest"]);
      if (!(await views.serve(pathname, destination, response))) end(404);
      return;
    }
    if (!isFromHere(request)) return end(403);
    for (const [name, value] of Object.entries(crossOriginHeaders(request))) response.setHeader(name, value);
    if (request.method === "OPTIONS") {
      response.writeHead(204, preflightHeaders(request)).end();
      return;
    }
    if (pathname === SIGNED_IN_PATH && request.method === "GET") {
      // A browser has no token; what it brings names a sign-in that was begun here.
      const page = await context.connectors.signedIn(new URL(request.url ?? "", url).searchParams);
      response.writeHead(200, { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" });
      response.end(page);
      return;
    }
    if (pathname.startsWith(GATE_PATH) && request.method === "POST") {
      const session = tokens.sessionAtGate(pathname.slice(GATE_PATH.length));
      if (session === null) return end(401);
      return end(200, await answerHook(context, session, await readJson(request, MAX_CALL_BYTES)));
    }
    const key = bearerToken(request);
    const caller = tokens.callerOf(key);
    if (caller?.session === null || secretsEqual(key, watchKey)) {
      if (pathname === "/health" && request.method === "GET") {
        const challenge = new URL(request.url ?? "", url).searchParams.get("challenge");
        return end(200, { ...health, ...(challenge && { proof: ownerProof(token, challenge, port) }) });
      }
      if (pathname === "/relay")
        return end(200, { state: request.method === "POST" ? await relay.renew() : relay.state() });
      if (pathname === "/daemon/stop" && request.method === "POST") {
        end(204);
        await stop();
        onStopped?.();
        return;
      }
    }
    if (!caller) return end(401);
    if (pathname === "/mcp") return mcp.handle(request, response, caller);
    if (caller.session !== null && pathname === SCREEN_PATH)
      return serveScreen(context, caller.session, request, response);
    if (caller.session !== null) return end(403);
    if (pathname === PHONE_CALLS_PATH)
      return phoneCalls.handle(request.method === "POST" ? await readJson(request) : undefined, response);
    if (request.method !== "POST") return end(404);
    if (pathname === VIEWS_PATH) {
      const { status, body, headers = {} } = await views.control(await readJson(request, MAX_VIEWS_BYTES));
      for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
      return end(status, body);
    }
    return end(desktop.handle(pathname, await readJson(request)));
  }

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
  context.proposals.start();
  const compiler = createLimitCompiler(context);
  stopCompiling = compiler.stop;
  compiler.start();
  context.schedules.start();
  context.learning.start();
  context.limitResumes.start();
  context.chatSearch.start();
  void relay.renew();
  writeDaemonRecord(directory, { pid: process.pid, started_at, port, watch_key: watchKey, seed });
  log("info", "The Runtime has started", { pid: process.pid, port, version: RUNTIME_VERSION });
  return { url, token, context, stop };
}

async function readJson(request: IncomingMessage, maxBytes = MAX_MESSAGE_BYTES): Promise<unknown> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    // The rest is read all the same: the client may use the connection again.
    if (bytes <= maxBytes) chunks.push(chunk);
  }
  if (bytes > maxBytes) return undefined;
  try {
    return JSON.parse(Buffer.concat(chunks).toString("utf8"));
  } catch {
    return undefined;
  }
}
