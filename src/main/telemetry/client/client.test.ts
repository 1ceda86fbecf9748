import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { rememberSentrySecret } from "@mivo/shared/redaction/credential-policy";
import { type Event, startInactiveSpan } from "@sentry/core";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { EnvelopeItem } from "../../../../platform/services/src/reports";
import { type Services, startServices } from "../../../../platform/services/src/server";
import type { HostNetwork } from "../../host";
import { emitLogRecord, writeLogLine } from "../../process/log";
import { passTimeByWork } from "../../process/testing";
import { createEarlySentryBootstrap } from "../bootstrap";
import type { LaunchContext } from "../config";
import { identifyEvent, setRuntimeInstallId } from "../identify";
import { createSentryClient, type SentryClient } from "./client";
import { setTraceSampler, startTraceSpan } from "./traces";

const CONFIG = {
  dsn: "https://key@reports.example/7",
  version: "1.2.3-beta.abcdef",
  platform: "linux",
  arch: "x64",
  home: "/home/ana",
  environment: "beta",
  timeZone: null,
  systemLocale: null,
};
const ANA: LaunchContext = { verifiedUserId: "ana", telemetry: true };

passTimeByWork();

let services: Services;
let folder: string;
beforeEach(async () => {
  services = await startServices();
  folder = mkdtempSync(join(tmpdir(), "mivo-outbox-"));
});
afterEach(async () => {
  await services.close();
  vi.clearAllTimers();
  // A report that must not leave may be on its way back to the others just now.
  await rm(folder, { recursive: true, maxRetries: 10 });
});

/** A run of the app, with its client already started. */
function startRun(
  env: NodeJS.ProcessEnv = {},
  launch: LaunchContext | null = ANA,
  network: HostNetwork["fetch"] = fetch,
) {
  const client = createSentryClient({
    fetch: network,
    outboxFolder: folder,
    tunnel: services.origin,
    identify: identifyEvent,
  });
  const bootstrap = createEarlySentryBootstrap(CONFIG, env, client);
  setRuntimeInstallId("0d6a1a0e-5b7e-4a5c-9a52-0e6a6a3f1c11");
  bootstrap.setLaunch(launch);
  const started = bootstrap.start();
  return { client, bootstrap, started };
}

interface Sent {
  readonly header: Readonly<Record<string, unknown>>;
  readonly items: readonly EnvelopeItem[];
}
const received = () => services.received().map(({ content }) => content as Sent);
const payloads = () => received().map(({ items }) => items[0]?.payload as Event);

const failure = (fingerprint: string, message = "broken"): Event => ({
  level: "error",
  message,
  fingerprint: [fingerprint],
});
const always = () => true;

it("sends what the program gives it, and nothing that the library added", async () => {
  const { client } = startRun();
  const forget = rememberSentrySecret("blue otter 7");
  writeLogLine("opened /home/ana/letters with blue otter 7");
  const report: Event = {
    ...failure("one", "blue otter 7 at /home/ana/x"),
    release: `mivo-desktop@${CONFIG.version}`,
    tags: { error_site: "main.x" },
    contexts: { runtime: { name: "node" }, report: { authorization: "Basic x", note: "bob@example.com" } },
  };
  const log = { filename: "runtime.log", data: "token=blue otter 7", contentType: "text/plain" };
  expect(await client.sendSentryEvent(report, always, [log])).toBe(true);
  forget();

  const [envelope] = received();
  expect(Object.keys(envelope?.header ?? {}).sort()).toEqual(["dsn", "event_id", "sent_at"]);
  const [event, attachment] = envelope?.items ?? [];
  expect(event?.payload).toMatchObject({
    message: "‹secret› at ~/x",
    release: `mivo-desktop@${CONFIG.version}`,
    environment: "beta",
    tags: { error_site: "main.x", runtime_install_id: "0d6a1a0e-5b7e-4a5c-9a52-0e6a6a3f1c11" },
    contexts: { report: { authorization: "‹secret›", note: "[email]" } },
    breadcrumbs: [{ category: "log", message: "opened ~/letters with ‹secret›", data: { source: "main" } }],
  });
  expect(event?.payload).not.toHaveProperty("sdk");
  expect(event?.payload).not.toHaveProperty("server_name");
  expect(event?.payload).not.toHaveProperty("contexts.runtime");
  expect(attachment?.payload).toBe("token=‹secret›");
  expect(JSON.stringify(envelope)).not.toMatch(/otter|\/home\/ana|bob@/);
});

it("finds a secret that stands where a text is cut to size", async () => {
  const { client } = startRun();
  const forget = rememberSentrySecret("blue otter 7");
  emitLogRecord("renderer", "error", `${"x".repeat(1995)} blue otter 7`);
  client.captureUncaught(new Error(`${"y".repeat(495)} blue otter 7`), "onunhandledrejection");
  await client.flush(2000);
  forget();
  const [event] = payloads();
  expect(event?.breadcrumbs?.at(-1)?.message).toMatch(/^x{1995} ‹sec/);
  expect(event?.exception?.values?.[0]?.value).toMatch(/^y{495} ‹sec/);
  expect(JSON.stringify(received())).not.toContain("blue");
});

it("sends the causes of an error along", async () => {
  const { client } = startRun();
  const cause = new RangeError("no room in /home/ana/x");
  client.captureUncaught(new Error("cannot save", { cause }), "onuncaughtexception");
  await client.flush(2000);
  expect(payloads()[0]?.exception?.values).toMatchObject([
    { type: "RangeError", value: "no room in ~/x" },
    { type: "Error", value: "cannot save" },
  ]);
});

type ConsentState = [string, NodeJS.ProcessEnv, LaunchContext | null, crashes: boolean, problems: boolean];
const CONSENT_STATES: readonly ConsentState[] = [
  ["somebody is signed in", {}, ANA, true, true],
  ["nobody is signed in", {}, null, false, true],
  ["the organisation says no", {}, { ...ANA, telemetry: false }, false, false],
  ["only errors may leave", { MIVO_TELEMETRY: "errors" }, ANA, true, true],
  ["everything is off", { MIVO_TELEMETRY: " Off " }, ANA, false, false],
];
const FEEDBACK: Event = {
  type: "feedback",
  user: { email: "ana@example.com" },
  contexts: { feedback: { message: "From ana@example.com", contact_email: "ana@example.com" } },
};
const kinds = () =>
  received()
    .map(({ items }) => items[0]?.header.type)
    .toSorted();

it.each(CONSENT_STATES)("asks for consent where %s", async (_state, env, launch, crashes, problems) => {
  const { client, started } = startRun(env, launch);
  await started;
  client.captureUncaught(new Error("uncaught"), "onuncaughtexception");
  client.captureForeignEvent(failure("page"));
  const session = client.startSentrySession("ana", always);
  await session.end("exited");
  expect(await client.sendSentryEvent(FEEDBACK, always)).toBe(problems);

  expect(kinds()).toEqual([
    ...(crashes ? ["event", "event"] : []),
    ...(problems ? ["feedback"] : []),
    ...(crashes ? ["session", "session"] : []),
  ]);
  if (problems)
    expect(payloads().find((event) => event.type === "feedback")).toMatchObject({
      user: { email: "ana@example.com" },
      contexts: { feedback: { message: "From [email]", contact_email: "ana@example.com" } },
    });
});

it("asks again after every wait", async () => {
  const { client, bootstrap } = startRun();
  let isAllowed = true;
  const sending = client.sendSentryEvent(failure("one"), () => isAllowed);
  isAllowed = false;
  expect(await sending).toBe(false);
  const other = client.sendSentryEvent(failure("two"), always);
  bootstrap.setLaunch(null);
  expect(await other).toBe(false);
  expect(received()).toEqual([]);
});

it("sends the traces that the person agreed to, with times and counts only", async () => {
  const { client } = startRun();
  const consent = { consented_at: 1, consent_version: "2026-12-16.1", tracing_until: null };
  let isLive = true;
  setTraceSampler(() => ({
    user: { id: "ana", org: "org" },
    consent,
    live: () => isLive,
    reserve: async () => true,
  }));
  try {
    startTraceSpan("desktop.chat.open")("success", { message_count: 3, source: "copy", title: "Ana's" });
    startInactiveSpan({ name: "GET /letters", forceTransaction: true }).end();
    await vi.waitFor(() => expect(received()).toHaveLength(1));
    isLive = false;
    startTraceSpan("desktop.message.reply")();
    await new Promise((resolve) => setImmediate(resolve));
    await client.flush(2000);
  } finally {
    setTraceSampler(() => undefined);
  }
  expect(payloads()).toEqual([
    expect.objectContaining({
      type: "transaction",
      transaction: "desktop.chat.open",
      spans: [],
      tags: {},
      user: { id: "ana", org: "org" },
      contexts: {
        performance_trace_consent: { consented_at: 1, consent_version: "2026-12-16.1" },
        trace: expect.objectContaining({
          op: "desktop.chat.open",
          status: "ok",
          data: { "desktop.outcome": "success", message_count: 3, source: "copy" },
        }),
      },
    }),
  ]);
  expect(payloads()[0]).not.toHaveProperty("breadcrumbs");
});

/** Without what is still being written. */
const waiting = () =>
  readdirSync(folder)
    .filter((name) => name.endsWith(".json"))
    .map((name) => join(folder, name));

/** A run of Ana's without a network. It ends with its reports still on disk. */
async function runOffline(report: (client: SentryClient) => Promise<unknown>, reports: number) {
  let hasEnded = false;
  const { client } = startRun({}, ANA, () =>
    hasEnded ? new Promise(() => {}) : Promise.reject(new TypeError("fetch failed")),
  );
  await report(client);
  await vi.waitFor(() => {
    // One that was tried again is there twice for a moment.
    const ids = waiting().map((file) => JSON.parse(readFileSync(file, "utf8"))[0].event_id);
    expect([ids.length, new Set(ids).size]).toEqual([reports, reports]);
  });
  hasEnded = true;
}

/** Long enough for the client to try what waits once more. */
async function passTime() {
  for (let minutes = 0; minutes < 5; minutes++) {
    await vi.advanceTimersByTimeAsync(60_000);
    await new Promise((resolve) => setImmediate(resolve));
  }
}

it.each(CONSENT_STATES)(
  "sends after a restart what an outage held back, as far as it may leave where %s",
  async (...state) => {
    const [, env, launch, crashes, problems] = state;
    await runOffline(async (client) => {
      expect(await client.sendSentryEvent(failure("kept"), always)).toBe(false);
      expect(await client.sendSentryEvent(FEEDBACK, always)).toBe(false);
    }, 2);
    startRun(env, launch);
    const allowed = [...(crashes ? ["event"] : []), ...(problems ? ["feedback"] : [])];
    await vi.waitFor(async () => {
      await passTime();
      expect(kinds()).toEqual(allowed);
      expect(waiting()).toHaveLength(2 - allowed.length);
    });
  },
);

it("keeps a report that was on its way when Mivo ended", async () => {
  await runOffline((client) => client.sendSentryEvent(FEEDBACK, always), 1);
  const send = vi.fn(() => new Promise<never>(() => {}));
  startRun({}, ANA, send);
  await vi.waitFor(async () => {
    await passTime();
    expect(send).toHaveBeenCalled();
  });
  vi.clearAllTimers();
  startRun();
  await vi.waitFor(async () => {
    await passTime();
    expect(kinds()).toEqual(["feedback"]);
    expect(waiting()).toEqual([]);
  });
});

it("sends what waited once somebody signs in, without what was edited and without a rejection's words", async () => {
  await runOffline(async (client) => {
    await client.sendSentryEvent(failure("kept"), always);
    await client.sendSentryEvent(failure("edited"), always);
    client.captureUncaught("Ana's poem", "onunhandledrejection");
    await client.flush(2000);
  }, 3);
  for (const file of waiting()) {
    const text = readFileSync(file, "utf8");
    expect(text).not.toContain("poem");
    if (text.includes('"edited"')) writeFileSync(file, text.replace("broken", "other"));
  }

  const { bootstrap } = startRun({}, null);
  await passTime();
  expect(received()).toEqual([]);
  bootstrap.setLaunch(ANA);
  await vi.waitFor(async () => {
    await passTime();
    expect(payloads()).toHaveLength(2);
    expect(waiting()).toEqual([]);
  });
  expect(payloads().map(({ fingerprint }) => fingerprint)).toContainEqual(["kept"]);
  expect(payloads().map(({ exception }) => exception?.values?.[0])).toContainEqual(
    expect.objectContaining({
      value: "",
      mechanism: expect.objectContaining({ data: { rejection_message_omitted: true } }),
    }),
  );
});
