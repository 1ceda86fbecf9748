import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { type Services, startServices } from "../../../../platform/services/src/server";
import { traceSampleRate } from "../client/traces";
import { createUsageFacade, type UsageFacadeOptions } from "./facade";
import { type AnalyticsEvent, createUsageHost, type UsageHost } from "./host";
import { createEngineObservations, createSnapshotSource } from "./snapshot";
import { usageSampleHash } from "./state";

const launch = { verifiedUserId: "ana", telemetry: true };
const person = { userId: "ana", telemetry: true };
const reporter = { id: "ana", email: "ana@example.org", org: "org", name: null };

let now = new Date();
let file: string | null = null;
let sent: AnalyticsEvent[] = [];
let remote: unknown = null;
let tick = () => {};
let allowed = true;
beforeEach(() => {
  now = new Date("2026-03-01T10:00:00Z");
  [file, sent, remote, allowed] = [null, [], { mivo: {} }, true];
});

const host: UsageHost = {
  sink: () => ({ capture: (event) => void sent.push(event), shutdown: async () => {} }),
  files: {
    read: async () => file,
    async write(text) {
      file = text;
    },
  },
  repeat(_ms, action) {
    tick = action;
    return () => {};
  },
  now: () => now,
  readSettings: async () => remote,
};

const usageOf = (options: Partial<UsageFacadeOptions> = {}, alpha = false) =>
  createUsageFacade({
    host,
    build: {
      posthogKey: "phc_12345678",
      version: "1.2.3",
      platform: "linux",
      arch: "x64",
      environment: "production",
      alpha,
    },
    state: () => ({ launch, allowed }),
    reporter: () => reporter,
    traceConsent: () => allowed,
    ...options,
  });

const names = () => sent.map(({ event }) => event);
const settled = () => vi.waitFor(() => expect(names()).toContain("app_started"));
const signIn = async (usage: ReturnType<typeof usageOf>) => {
  usage.confirm(person, undefined, usage.sync);
  await settled();
};

it("sends what a day was made of when it ends, and holds back what is too much", async () => {
  const usage = usageOf();
  await signIn(usage);
  expect(names().toSorted()).toEqual(["app_started", "signed_in"]);
  const feature = "chat.composer.send";
  for (const value of ["on", undefined, "off"])
    expect(usage.request({ type: "usage", kind: "setting", feature, ...(value && { value }) })).toEqual({
      ok: true,
    });
  for (let error = 0; error < 55; error++)
    usage.request({ type: "error_shown", error: `errors.number${error}` });
  // Waits for its turn behind the counts.
  await usage.tracePreference();
  now = new Date("2026-03-02T00:01:00Z");
  tick();
  await vi.waitFor(() => expect(sent).toHaveLength(52));
  expect(sent[2]).toEqual({
    distinctId: "ana",
    event: "feature_used",
    properties: {
      product: "mivo",
      surface: "desktop",
      app_version: "1.2.3",
      os: "linux",
      arch: "x64",
      schema_version: 1,
      kind: "setting",
      feature,
      count: 3,
      value: "off",
      first_seen_hour: 10,
      day: "2026-03-01",
    },
  });
  for (let moment = 0; moment < 12; moment++)
    usage.request({ type: "moment", name: "engine_limit_reached", engine: "codex" });
  await vi.waitFor(() => expect(sent).toHaveLength(62));
  expect(sent.at(-1)?.properties).toMatchObject({ engine: "Codex" });

  now = new Date("2026-03-03T00:01:00Z");
  usage.setSnapshotSource(async () => ({ engines_installed: ["Codex"], engines_logged_in: [], sessions: 4 }));
  await vi.waitFor(() => expect(names().at(-1)).toBe("install_snapshot"));
  // 6 counts of errors and 2 moments.
  expect(sent.at(-1)?.properties).toMatchObject({ dropped_events: 8, sessions: 4 });
  await usage.quit();
  expect(JSON.parse(file ?? "")).toMatchObject({ day: "2026-03-03", sent: 1, dropped: 0, buckets: [] });
});

it("sends today's counts at the end, once", async () => {
  const first = usageOf();
  await signIn(first);
  first.request({ type: "usage", kind: "screen", feature: "settings.title" });
  await first.quit();
  expect(sent.at(-1)).toMatchObject({ event: "feature_used", properties: { count: 1, day: "2026-03-01" } });
  sent = [];
  const second = usageOf();
  await signIn(second);
  await second.quit();
  expect(names().toSorted()).toEqual(["app_started", "signed_in"]);
});

it("keeps to what the settings site asks for", async () => {
  expect(usageSampleHash("abc")).toBe(482_950_588 / 2 ** 32);
  remote = { mivo: { telemetry: { sample: 0, off: ["error_shown"] } } };
  const usage = usageOf();
  usage.confirm(person, undefined, usage.sync);
  await vi.waitFor(() => expect(names()).toEqual(["signed_in"]));
  usage.request({ type: "error_shown", error: "errors.one" });
  usage.request({ type: "usage", kind: "screen", feature: "settings.title" });
  await usage.quit();
  expect(names()).toEqual(["signed_in"]);
});

it.each<[why: string, options: Partial<UsageFacadeOptions>]>([
  ["is signed in", { state: () => ({ launch: null, allowed: true }) }],
  ["has allowed it", { state: () => ({ launch, allowed: false }) }],
  ["can be told", { host: undefined }],
])("counts nothing while nobody %s", async (_why, options) => {
  const usage = usageOf({ ...options, traceConsent: () => false });
  usage.confirm(person, undefined, usage.sync);
  expect(usage.request({ type: "error_shown", error: "errors.one" })).toEqual({
    ok: false,
    error: "disabled",
  });
  await usage.quit();
  expect([sent, file]).toEqual([[], null]);
});

it("says once more that it falls silent, and then does", async () => {
  const usage = usageOf();
  await signIn(usage);
  usage.confirm({ ...person, telemetry: false }, undefined, () => {
    allowed = false;
  });
  usage.request({ type: "error_shown", error: "errors.one" });
  await usage.quit();
  expect(sent.slice(2).map(({ event, properties }) => [event, properties.state])).toEqual([
    ["telemetry_preference_changed", "off"],
  ]);
});

it("traces for three days after the person's yes, and never for another person", async () => {
  const usage = usageOf();
  await signIn(usage);
  expect(traceSampleRate()).toBe(0.1);
  const until = now.getTime() + 72 * 3_600_000;
  expect(await usage.tracePreference(true)).toEqual({ ok: true, tracing_until: until });
  expect(traceSampleRate()).toBe(1);
  expect(await usage.tracePreference()).toEqual({ ok: true, tracing_until: until });
  now = new Date(until);
  expect(traceSampleRate()).toBe(0.1);

  await usage.tracePreference(true);
  usage.confirm({ ...person, userId: "bob" }, undefined, () => {});
  expect(traceSampleRate()).toBe(0.1);
  expect(await usage.tracePreference()).toEqual({ ok: true, tracing_until: null });
  expect(await usage.tracePreference(undefined, "stay")).toEqual({ ok: false, error: "disabled" });
});

it("asks the person of an alpha build once", async () => {
  const usage = usageOf({}, true);
  await signIn(usage);
  const stays = { ok: true, tracing_until: null, alpha_choice: "stay", tracing_while_alpha: true };
  expect(await usage.tracePreference(undefined, "stay")).toEqual(stays);
  expect(await usage.tracePreference(undefined, "move")).toEqual(stays);
  expect(await usage.tracePreference(false)).toEqual({ ok: true, tracing_until: null, alpha_choice: "stay" });
});

it("counts what a person has, and leaves out what cannot be read", async () => {
  const observations = createEngineObservations(async () => ({ harnesses: [] }));
  observations.observe("install", "codex", { ok: true, code: 0 });
  observations.observe("login", "claude", { ok: true, code: 0 });
  observations.observe("status", "claude", { ok: true, code: 1 });
  const schedules = [{ project_id: null }, { project_id: "p" }];
  const list = async (table: string) =>
    table === "projects"
      ? { ok: false, error: "failed" }
      : { ok: true, records: table === "trained_tasks" ? [{ table, value: { schedules } }] : [] };
  expect(await createSnapshotSource({ list: list as never }, observations)()).toEqual({
    sessions: 0,
    projects: undefined,
    agents: 0,
    skills: 1,
    routines: 1,
    hard_limits: 0,
    engines_installed: ["Claude Code", "Codex"],
    engines_logged_in: [],
  });
});

let services: Services;
let folder = "";
beforeAll(async () => {
  services = await startServices();
  folder = await mkdtemp(join(tmpdir(), "mivo-usage-"));
});
afterAll(async () => {
  await services.close();
  await rm(folder, { recursive: true });
});

it("reaches the analytics service with nothing but its events", async () => {
  const day = join(folder, "data/telemetry-usage.json");
  const addresses = { analyticsOrigin: services.origin, settingsSite: services.origin };
  const asked: string[] = [];
  const real = createUsageHost(
    day,
    async (url, init) => {
      asked.push(url);
      return fetch(url, init);
    },
    addresses,
  );
  const usage = usageOf({ host: real });
  usage.confirm(person, undefined, usage.sync);
  await usage.quit();
  const batches = services.received().map(({ content }) => (content as { batch: AnalyticsEvent[] }).batch);
  expect(
    batches
      .flat()
      .map(({ event }) => event)
      .toSorted(),
  ).toEqual(["app_started", "signed_in"]);
  expect(new Set(asked.map((url) => new URL(url).pathname))).toEqual(new Set(["/version.json", "/batch/"]));
  expect(JSON.parse(await readFile(day, "utf8"))).toMatchObject({ sent: 2 });
});
