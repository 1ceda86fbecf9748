import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { HostPower } from "../host";
import { observeHandledErrors } from "../process/errors";
import { createProcessRunner } from "../process/runner";
import { powerEventForwarder, registerPowerStampsIpc } from "./power-events";
import { processRunnerWithProxy, startSystemProxy } from "./system-proxy";
import { testChannels, testWindow } from "./testing";

type Signal = "suspend" | "resume" | "lock-screen" | "unlock-screen";

let server: Server;
let posts: unknown[];
let status: number;
let reports: unknown[];

beforeEach(async () => {
  posts = [];
  reports = [];
  status = 200;
  observeHandledErrors(async (error, context) => reports.push({ ...context, text: String(error) }));
  server = createServer(async (request, response) => {
    const body = await request.toArray();
    posts.push([request.url, request.headers.authorization, JSON.parse(Buffer.concat(body).toString())]);
    response.writeHead(status).end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
});
afterEach(() => {
  vi.useRealTimers();
  observeHandledErrors(async () => {});
  server.close();
});

function start(resolve: (url: string) => Promise<string>) {
  const listeners = new Map<Signal, () => void>();
  const signals: HostPower = {
    idleState: () => "active",
    on(name, listener) {
      listeners.set(name, listener);
      return () => {};
    },
  };
  const connection = { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, token: "t" };
  const environment: NodeJS.ProcessEnv = {};
  const heard: string[] = [];
  const refresh = startSystemProxy({
    target: "https://relay.test",
    resolve,
    environment,
    connection: () => connection,
    signals,
    onPowerEvent: (kind) => heard.push(kind),
    onNetworkRefresh: (change) => heard.push(`refresh after ${change}`),
    repeat: () => {},
  });
  return { refresh, environment, heard, signal: (name: Signal) => listeners.get(name)?.() };
}

it.each([
  ["an answer", "PROXY proxy.test:8080", "PROXY proxy.test:8080"],
  ["the longest answer", "x".repeat(4096), "x".repeat(4096)],
  ["an answer that is too long", "x".repeat(4097), "DIRECT"],
  ["an answer that no environment can hold", "a\0b", "DIRECT"],
  ["an empty answer", "", ""],
])("passes on to the environment and the Runtime: %s", async (_, answer, pac) => {
  const { refresh, environment } = start(async () => answer);
  await refresh();
  expect(environment).toEqual({ MIVO_SYSTEM_PROXY_PAC: pac });
  expect(posts).toEqual([["/app/system-proxy", "Bearer t", { pac }]]);
});

it("looks up once more for any number of calls during a lookup", async () => {
  const resolve = vi.fn(async () => "DIRECT");
  const { refresh, heard, signal } = start(resolve);
  const first = refresh();
  await vi.waitFor(() => expect(resolve).toHaveBeenCalled());
  signal("suspend");
  signal("resume");
  signal("unlock-screen");
  await Promise.all([first, refresh(), refresh()]);
  expect(resolve).toHaveBeenCalledTimes(2);
  expect(heard).toEqual(["suspend", "resume", "refresh after resume", "refresh after unlock-screen"]);
});

it("tries a lookup again that ran out of time right after a wake, once", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  const resolve = vi.fn(() => new Promise<string>(() => {}));
  const { environment, signal } = start(resolve);
  signal("resume");
  await vi.advanceTimersByTimeAsync(5000);
  await vi.waitFor(() => expect(resolve).toHaveBeenCalledTimes(2));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(resolve).toHaveBeenCalledTimes(2);
  expect(environment.MIVO_SYSTEM_PROXY_PAC).toBe("DIRECT");
  const details = reports.map((report) => (report as { proxyResolve?: object }).proxyResolve);
  expect(details.filter(Boolean)).toMatchObject([
    { refresh_trigger: "resume", deadline_source: "timer", pending_lookups: 1, since_resume_ms: 0 },
    { refresh_trigger: "retry", pending_lookups: 2 },
  ]);
});

it("reports a Runtime that refuses the answer, and leaves one that is gone alone", async () => {
  const { refresh } = start(async () => "DIRECT");
  status = 500;
  await refresh();
  expect(reports).toMatchObject([{ site: "main.proxy.publish", httpStatus: 500 }]);
  server.closeAllConnections();
  await new Promise((resolve) => server.close(resolve));
  await refresh();
  await refresh();
  expect(reports.slice(1)).toMatchObject([{ site: "main.proxy.publish", expected: "offline" }]);
});

describe("power events", () => {
  it("reach every page and are counted", async () => {
    const { window, pushed } = testWindow();
    const { forward, epoch, stamps } = powerEventForwarder(
      () => [window],
      () => 7,
    );
    const { channels, call } = testChannels();
    registerPowerStampsIpc(channels, stamps);
    expect(await call("mivo:power-stamps")).toEqual({ suspend: null, resume: null });
    forward("suspend");
    forward("resume");
    expect(epoch()).toBe(2);
    expect(await call("mivo:power-stamps")).toEqual({ suspend: 7, resume: 7 });
    expect(pushed).toEqual([
      ["mivo:power-event", "suspend"],
      ["mivo:power-event", "resume"],
    ]);
  });
});

it("shows the proxy to the start of the daemon and to no other command", async () => {
  const environment: NodeJS.ProcessEnv = { PATH: process.env.PATH };
  const phone = { path: "/phone", secret: "5".repeat(64) };
  const run = processRunnerWithProxy(
    environment,
    (env) => (_, _args, options) =>
      createProcessRunner(env)("bash", ["--norc", "-c", "echo $MIVO_SYSTEM_PROXY_PAC; cat"], {
        stdin: "",
        ...options,
      }),
    async () => phone,
  );
  environment.MIVO_SYSTEM_PROXY_PAC = "DIRECT";
  const connecting = run("mivo", ["daemon", "connect", "--json"], { stdin: "key" });
  expect(await connecting).toMatchObject({ stdout: `DIRECT\nkey\n${JSON.stringify(phone)}` });
  expect(await run("mivo", ["daemon", "status"])).toMatchObject({ stdout: "\n" });
});
