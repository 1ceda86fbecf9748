/*
 * Runs the health snapshot and its cache against a loopback HTTP server that plays the daemon, the
 * relay and a platform answering 503, while a stub runner answers for the command-line tools.
 * Clocks are fixed and timeouts are faked, so latencies, uptimes and expiry come out as exact
 * numbers.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { HealthSnapshot } from "@mivo/shared/report/health";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type { ProcessRunner } from "../process/runner";
import { createDesktopHealthSnapshot, createHealthCache, type HealthSources } from "./health";

let server: Server;
let origin: string;
beforeAll(async () => {
  const daemon = JSON.stringify({ version: "1.4.0", started_at: "2026-03-01T12:00:00Z", pid: 7 });
  server = createServer((request, response) => {
    // The probe asks for `/busy/health`. A 503 is still an answer, so the platform is unreachable
    // yet has a latency.
    if (request.url?.startsWith("/busy")) return response.writeHead(503).end();
    // Without the right token the reply is `{}`, which fails the daemon schema, so `connected:
    // true` proves that the token was sent. The relay probe looks at the status alone.
    return response.end(request.headers.authorization === "Bearer key" ? daemon : "{}");
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

// A computer that is busy must not look like one that hangs: time passes only where a test says so.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

const run: ProcessRunner = async (_command, args) => ({
  status: "exited",
  code: 0,
  stderr: "",
  stdout: args[0] === "--version" ? "cua-driver 2.0.1\n" : '{"state":"online"}',
});

const healthOf = (overrides: Partial<HealthSources> = {}) =>
  createDesktopHealthSnapshot({
    version: "0.9.0",
    channel: "beta",
    arch: "x64",
    home: "/home/ana",
    locator: {
      platform: "linux",
      packaged: true,
      resourcesPath: "/home/ana/mivo",
      appPath: "",
      exists: () => true,
    },
    services: () => ({ platform: `${origin}/busy`, relay: origin }),
    tunnel: "http://127.0.0.1:9",
    runtimeVersion: async () => "1.3.0",
    run,
    // The signal is dropped because `AbortSignal.timeout` is not among the faked timers: it would
    // count real time and could abort a probe on a slow computer.
    fetch: (url, { signal: _, ...request } = {}) => fetch(url, request),
    // Five seconds after the daemon's `started_at`, hence the uptime of 5000; a clock that stands
    // still makes measured latencies 0.
    now: () => Date.parse("2026-03-01T12:00:05Z"),
    ...overrides,
  });

const harness = {
  id: "codex",
  adapter: "codex",
  enabled: true,
  installed: true,
  version: "3.1",
  logged_in: false,
  capabilities: [],
  health: "unsupported",
  quota: null,
  routing_reason: "unsupported",
};
const unknown = { installed: null, version: null, signed_in: null, health: "unknown" };

it("tells what answers, what does not, and of an AI app that the Runtime cannot work with", async () => {
  const health = healthOf();
  health.setRuntime(
    async () => ({ url: origin, token: "key" }),
    async () => ({ harnesses: [harness] }),
  );
  const snapshot = await health.gather();
  expect(snapshot).toMatchObject({
    computer: {
      runtime: { version: "1.4.0", connected: true, daemon_uptime_ms: 5000 },
      cua_driver: { location: "~/mivo/bin/cua-driver", version: "2.0.1", ready: true },
    },
    services: {
      platform: { reachable: false, latency_ms: 0 },
      relay: { reachable: true, latency_ms: 0 },
      sentry_tunnel: { reachable: false, latency_ms: null },
      browser_relay_state: "online",
    },
  });
  // `claude` is not in the listing, so its fields stay null, while the `unsupported` of `codex`
  // turns into `unknown`.
  expect(snapshot?.engines.slice(0, 2)).toEqual([
    { id: "claude", ...unknown },
    { id: "codex", installed: true, version: "3.1", signed_in: false, health: "unknown" },
  ]);
});

it("knows little before the Runtime runs, and nothing when the computer hangs", async () => {
  const snapshot = await healthOf({ services: () => null }).gather();
  expect(snapshot?.computer.runtime).toEqual({ version: "1.3.0", connected: false, daemon_uptime_ms: null });
  expect(snapshot?.services.relay).toEqual({ reachable: false, latency_ms: null });
  expect(snapshot?.engines).toHaveLength(7);
  // The version is read outside the Runtime probe's own limit of one second, so the two seconds
  // for all probes together end this wait.
  const hanging = healthOf({ runtimeVersion: () => new Promise(() => {}) }).gather();
  await vi.advanceTimersByTimeAsync(2000);
  expect(await hanging).toBeNull();
});

it("keeps a snapshot for a minute, and none that failed", async () => {
  let now = 0;
  const gather = vi.fn(async () => ({}) as HealthSnapshot | null);
  const health = createHealthCache(gather, () => now);
  const askedAfter = async (ms: number, force = false) => {
    now += ms;
    await health(force);
    return gather.mock.calls.length;
  };
  expect(await askedAfter(0)).toBe(1);
  // 59,999 ms is still within the minute; one more makes 60,000, where the entry expires.
  expect(await askedAfter(59_999)).toBe(1);
  expect(await askedAfter(1)).toBe(2);
  expect(await askedAfter(0, true)).toBe(3);
  gather.mockResolvedValue(null);
  expect(await askedAfter(0, true)).toBe(4);
  // No time has passed since the last call, yet it gathers again because a null result is not
  // kept.
  expect(await askedAfter(0)).toBe(5);
});
