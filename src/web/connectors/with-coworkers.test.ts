/*
 * Has a live coworker call a real connector server in two ways: as a local program over stdio, and
 * as a site behind a sign-in. Both tests share the stores and the client that beforeAll sets up,
 * and both follow one path: add the connector, turn it on for the coworker, let a chat call its
 * echo tool, and look for the answer in the session events. For the site, startProgram runs the
 * same server on a socket and passOn forwards to it what the sign-in gate lets through.
 */
import "../../../platform/services/src/node-20";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { request as httpRequest, type IncomingMessage, type ServerResponse } from "node:http";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { splitCommandLine } from "@mivo/shared/connectors/command-line";
import type { ConnectorEntry } from "@mivo/shared/connectors/store";
import { afterAll, beforeAll, expect, it } from "vitest";
import { eventOf, startLiveChat } from "../../../e2e/live-chat";
import { type LiveStores, startLiveStores } from "../../../e2e/live-stores";
import { startSignInSite } from "../../../platform/runtime/src/connectors/testing-sign-in";
import { openBrowser } from "../../../platform/services/src/testing";
import { answerPermission } from "../chat/delivery/permission-reply";
import { currentRuntime } from "../stores/current-runtime";
import { getCoworkers } from "../stores/records";
import { getSessionEvents } from "../stores/session-events";
import { type ConnectorClient, createConnectorClient } from "./client";
import { runConnectorSignIn } from "./sign-in";

// Servers as their makers publish them, added as a person adds them.

const program = createRequire(import.meta.url).resolve(
  "@modelcontextprotocol/server-everything/dist/index.js",
);
let stores: LiveStores;
let client: ConnectorClient;

beforeAll(async () => {
  stores = await startLiveStores({ coworker: "Ada" });
  // Read only after the stores have started; the client is built on this runtime.
  const runtime = currentRuntime();
  if (!runtime) throw new Error("The Runtime is gone");
  client = createConnectorClient(runtime, 137);
});
afterAll(() => stores.stop());

/**
 * Turns the connector on or off for the first coworker, using the scope version read just before.
 * The check is strict: a missing reply gives undefined, which equals neither true nor false, so
 * turning off cannot pass by accident.
 */
async function turn(connector: ConnectorEntry, enabled: boolean): Promise<void> {
  const place = { kind: "coworker" as const, id: getCoworkers()[0]?.id ?? "" };
  const version = (await client.scope(place))?.version ?? -1;
  const toggle = await client.setScope(1, connector, place, version, enabled);
  expect(toggle?.enabled?.includes(connector.id)).toBe(enabled);
}

/** Has the coworker call the connector, lets it, and gives all that the chat shows then. */
async function letEcho(server: string): Promise<string> {
  // The server's name is part of the message, so each test looks for an echo of its own.
  const chatId = await startLiveChat(`ask to use ${server} echo {"message":"from ${server}"}`);
  const { request_id } = (await eventOf(chatId, "permission_request")).payload;
  // Nothing may have been called before permission is given. The request itself contains "from"
  // and the name but not "Echo: " before it, so it cannot set off this check.
  expect(JSON.stringify([...getSessionEvents(chatId)])).not.toContain("Echo: from");
  expect(await answerPermission(chatId, request_id, "allow")).toEqual({ ok: true });
  // The events are read only after the turn is done, when the answer has arrived.
  await eventOf(chatId, "done");
  return JSON.stringify([...getSessionEvents(chatId)]);
}

it("lets a coworker use a program once the person allows the call", async () => {
  // The quotes keep a path with spaces together as one argument.
  const transport = splitCommandLine(`"${process.execPath}" "${program}" stdio`);
  const entry = transport && (await client.add(1, { name: "Program", transport }));
  if (!entry) throw new Error("The connector was not added");
  await turn(entry, true);
  expect(await letEcho("Program")).toContain("Echo: from Program");
  // Turned off before it is removed, so switching off is tested on a connector that still exists.
  await turn(entry, false);
  expect(await client.remove(1, entry)).toBe(true);
});

it("lets a coworker use a site once the person has signed in", async () => {
  // A fresh folder gives the socket a path of its own, so no port has to be free.
  const folder = mkdtempSync(join(tmpdir(), "mivo-site-"));
  const socketPath = join(folder, "site");
  const site = await startProgram(socketPath);
  const gate = await startSignInSite((request, response) => passOn(socketPath, request, response));
  try {
    const transport = { type: "http" as const, url: gate.resource };
    const outcome = await runConnectorSignIn<ConnectorEntry>({
      connector: { create: () => client.add(1, { name: "Site", transport }) },
      signIn: (entry, kind) => client.signIn(1, entry, kind),
      remove: (entry) => client.remove(1, entry),
      open(url) {
        // Stands in for the person's browser. It is not awaited, because open must answer at once;
        // the visit goes on while the run polls for the status.
        void openBrowser(gate.origin)(url).then((visit) => fetch(visit.url));
        return true;
      },
      // Asks again after 20 ms, which keeps the test short. The signal can be left out since
      // nothing here aborts it.
      wait: () => new Promise((resolve) => setTimeout(resolve, 20)),
      signal: new AbortController().signal,
    });
    // Names the outcome in the error, and narrows the type so that the entry can be used below.
    if (outcome.state !== "saved") throw new Error(`The sign-in ended: ${outcome.state}`);
    await turn(outcome.entry, true);
    expect(await letEcho("Site")).toContain("Echo: from Site");
  } finally {
    // Runs even when a check fails, so that no server outlives the test. The folder goes last,
    // after the process using the socket in it has been told to stop.
    gate.close();
    site.kill();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  }
});

async function startProgram(socketPath: string): Promise<ChildProcess> {
  // PORT carries a socket path instead of a number; passOn connects to the same path.
  const env = { ...process.env, PORT: socketPath };
  // Only stderr is piped, because the start is recognised by its first output.
  const site = spawn(process.execPath, [program, "streamableHttp"], {
    env,
    stdio: ["ignore", "ignore", "pipe"],
  });
  // Its first line there says that it listens.
  await once(site.stderr, "data");
  return site;
}

/** The program asks for no sign-in of its own, so it stands behind a gate that does. */
async function passOn(socketPath: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { url: path, method, headers } = request;
  const onward = httpRequest({ socketPath, path, method, headers });
  // Listens for the response before the body is sent, so it cannot be missed. A connection error
  // while waiting rejects this promise.
  const answered = once(onward, "response") as Promise<[IncomingMessage]>;
  request.pipe(onward);
  const [answer] = await answered;
  response.writeHead(answer.statusCode ?? 502, answer.headers);
  // Passes the body on as it arrives, without collecting it first. If either side breaks off
  // midway the error is dropped, since the head has already been sent and no other status could
  // follow.
  await pipeline(answer, response).catch(() => {});
}
