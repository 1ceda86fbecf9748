import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { recordCallFailure } from "@mivo/shared/report/activity";
import type { HealthSnapshot } from "@mivo/shared/report/health";
import type { FeedbackRequest, TelemetryResult } from "@mivo/shared/report/telemetry";
import type { Event } from "@sentry/core";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { EnvelopeItem } from "../../../platform/services/src/reports";
import { type Services, startServices } from "../../../platform/services/src/server";
import type { ConfirmedAccount } from "../account/session";
import type { HostCrashReporter } from "../host";
import { passTimeByWork } from "../process/testing";
import { createEarlySentryBootstrap } from "./bootstrap";
import { createSentryClient } from "./client/client";
import { createTelemetry } from "./facade";
import { identifyEvent, setRuntimeInstallId } from "./identify";
import { setRuntimeStartFailure } from "./report/problem-report";
import { createDesktopReportSources } from "./report/sources";

const CONFIG = { dsn: "https://key@reports.example/7", version: "1.2.3", platform: "linux", arch: "x64" };
const ANA: ConfirmedAccount = {
  account: { user_id: "ana", organization_id: "org", email: "ana@example.com" },
  name: "Ana",
  telemetry: true,
};

passTimeByWork();

let services: Services;
let userData: string;
beforeEach(async () => {
  services = await startServices();
  userData = mkdtempSync(join(tmpdir(), "mivo-telemetry-"));
});
afterEach(async () => {
  await services.close();
  // A report may be on its way to those that wait just now.
  rmSync(userData, { recursive: true, maxRetries: 10 });
});

function open({ health = async (): Promise<HealthSnapshot | null> => null, config = CONFIG as object } = {}) {
  const client = createSentryClient({
    fetch,
    identify: identifyEvent,
    tunnel: services.origin,
    outboxFolder: join(userData, "outbox"),
  });
  const bootstrap = createEarlySentryBootstrap(config, {}, client);
  setRuntimeInstallId(undefined);
  const native: unknown[] = [];
  const crashReporter: HostCrashReporter = {
    start: ({ submitUrl, upload }) => native.push(submitUrl, upload),
    setUpload: (upload) => native.push(upload),
    addParameter: (_name, value) => native.push(value),
    removeParameter: (name) => native.push(name),
  };
  const sources = createDesktopReportSources({
    console: { warn() {}, error() {} },
    location: { home: "/home/ana", userData },
    locator: { platform: "linux", packaged: true, resourcesPath: userData, appPath: userData },
    run: async () => ({ status: "exited", code: 0, stdout: "mivo 3.2.1\n", stderr: "" }),
    capture: async () => null,
  });
  const telemetry = createTelemetry({ config, env: {}, client, bootstrap, sources, crashReporter, health });
  return { telemetry, native };
}

interface Sent {
  readonly items: readonly EnvelopeItem[];
}
const received = (type: string) =>
  services
    .received()
    .map(({ content }) => (content as Sent).items)
    .filter(([item]) => item?.header.type === type);

it("sends a problem report of somebody who has not signed in, but no crash", async () => {
  const { telemetry } = open();
  mkdirSync(join(userData, "runtime"), { recursive: true });
  const line = { ts: new Date().toISOString(), level: "info", msg: "opened /home/ana/x", token: "abc" };
  writeFileSync(join(userData, "runtime", "runtime.log"), `${JSON.stringify(line)}\n`);
  setRuntimeStartFailure([{ exit_code: 1, stderr_tail: "no space" }]);
  recordCallFailure({ stage: "send", reason: "failed" });

  expect(await telemetry.crash("error", "main", "")).toEqual({ ok: false, error: "disabled" });
  const result = await telemetry.handle({ type: "feedback", description: " It broke " });
  const [[feedback, ...files] = []] = received("feedback");
  const event = feedback?.payload as Event;
  expect(result).toEqual({ ok: true, reference: event.event_id?.slice(0, 8).toUpperCase() });
  expect(event.contexts).toMatchObject({
    feedback: { message: "It broke" },
    report: {
      runtime_version: "3.2.1",
      screenshot: false,
      chat: false,
      runtime_start_failure: "Attempt 1, no progress frame, exit code 1: no space",
    },
  });
  expect(event.breadcrumbs).toContainEqual(expect.objectContaining({ category: "call" }));
  expect(files.map(({ header }) => header.filename)).toEqual(["runtime.log", "timeline.json"]);
  expect(JSON.stringify(files)).not.toMatch(/home\/ana|abc/);
  expect(received("event")).toEqual([]);

  await telemetry.handle({ type: "feedback", description: "Again" });
  const again = received("feedback")[1]?.[0];
  expect(again?.payload).toMatchObject({ contexts: { feedback: { message: "Again" } } });
  expect(JSON.stringify(again)).not.toContain('"category":"call"');
  setRuntimeStartFailure([]);
});

it("shows a problem report before it leaves, and sends what was seen with the last words", async () => {
  const { telemetry } = open();
  telemetry.setAccount(ANA);
  const files = await telemetry.reportContents({ type: "feedback", description: "…", settings: { a: "b" } });
  expect(received("feedback")).toEqual([]);
  expect(files?.map(({ name }) => name)).toEqual(["report.json", "runtime.log", "timeline.json"]);

  await telemetry.handle({ type: "feedback", description: "It broke" });
  const sent = received("feedback")[0]?.[0]?.payload as Event;
  const seen = JSON.parse(files?.[0]?.content ?? "") as Event;
  const { trace: _, ...contexts } = seen.contexts ?? {};
  const feedback = { ...contexts.feedback, message: "It broke" };
  const { event_id, tags, user } = seen;
  expect(sent).toMatchObject({ event_id, tags, user, contexts: { ...contexts, feedback } });
});

it("keeps a report back that the person gives up while it is made", async () => {
  const asked = vi.fn();
  const { telemetry } = open({ health: () => new Promise<HealthSnapshot | null>(asked) });
  const sending = telemetry.handle({ type: "feedback", description: "It broke" });
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  telemetry.reportDiscard();
  asked.mock.calls[0]?.[0](null);
  expect(await sending).toMatchObject({ ok: false });
  expect(received("feedback")).toEqual([]);
});

it("reports each failure once, in the name of who is signed in", async () => {
  const { telemetry, native } = open();
  expect(telemetry.startNativeCrashReports()).toBe(true);
  expect(telemetry.startNativeCrashReports()).toBe(false);
  telemetry.setAccount(ANA);
  expect(native).toEqual([
    expect.stringMatching(/\/minidump\?sentry_key=key&sentry_project=7$/),
    false,
    false,
    "sentry[user][id]",
    true,
    "ana",
  ]);
  const fault = new Error("fault");
  const site = "main.x";
  expect(await telemetry.reportHandled(fault, { site })).toEqual({ ok: true });
  expect(await telemetry.reportHandled(new Error("outer", { cause: fault }), { site })).toEqual({ ok: true });
  expect(await telemetry.crash("error", "main", "at x (/home/ana/a.js:1:2)")).toEqual({ ok: true });
  expect(await telemetry.crash("error", "main", "at x (/home/ana/a.js:1:2)")).toEqual({ ok: true });

  const events = received("event").map(([item]) => item?.payload as Event);
  expect(events.map(({ message, exception }) => message ?? exception?.values?.[0]?.value)).toEqual([
    "handled:internal_error",
    "main:error",
  ]);
  expect(events[1]?.user).toMatchObject({ id: "ana", org: "org" });
  await vi.waitFor(() => expect(received("session")).toHaveLength(1));

  telemetry.setAccount(null);
  expect(native.slice(-2)).toEqual([false, "sentry[user][id]"]);
  await vi.waitFor(() => expect(received("session")).toHaveLength(2));
  expect(received("session")[1]?.[0]?.payload).toMatchObject({ did: "ana", status: "exited" });
});

it.each<[what: string, account: ConfirmedAccount | null, result: TelemetryResult, events: number]>([
  ["drops a report whose person signs out", null, { ok: false, error: "disabled" }, 0],
  ["sends a report whose person is confirmed again", structuredClone(ANA), { ok: true }, 1],
])("%s while it waits", async (_what, account, result, events) => {
  const asked = vi.fn();
  const health = () => new Promise<HealthSnapshot | null>(asked);
  const { telemetry } = open({ health });
  telemetry.setAccount(ANA);
  const sending = telemetry.reportHandled(new Error("fault"), { site: "main.x" });
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  telemetry.setAccount(account);
  asked.mock.calls[0]?.[0](null);
  expect(await sending).toEqual(result);
  expect(received("event")).toHaveLength(events);
});

it("reports a quit that took too long without a look at everything first", async () => {
  const { telemetry } = open({ health: () => new Promise(() => {}) });
  telemetry.setAccount(ANA);
  const details = { windows: "1", tray: "0", resources: "Timeout 2" };
  expect(await telemetry.quitBound(details)).toEqual({ ok: true });
  expect(received("event")[0]?.[0]?.payload).toMatchObject({ message: "quit bound fired", extra: details });
});

/** Commands as coworkers run them; PIN stands where a secret does. */
const COMMANDS = [
  "curl -u admin:PIN https://example.com/?code=PIN",
  "mysql -u root -pPIN shop; redis-cli -a PIN ping",
  "sshpass -pPIN ssh ada@example.com; sshpass -p PIN scp a b:",
  "echo PIN | sudo -S make install",
  "echo --PIN | sudo --stdin make",
  "PIN",
  "/home/PIN/git status PIN",
  "PGPASSWORD=PIN psql -h db; X='a PIN' make; export A=PIN",
  "aws configure set aws_secret_access_key PIN",
  "git clone https://ada:PIN@example.com/a.git && git config user.signingkey PIN",
  "openssl enc -aes-256-cbc -k PIN -in letter; openssl rsa -passin pass:PIN",
  "python3 - <<'END'\nlogin('PIN')\nPIN\nEND",
  "cat > .netrc <<< 'password PIN'",
  'expect -c \'send "PIN\\r"\'; node -e "login(`PIN`, $(echo "PIN"))"',
  "ls # don't tell PIN\nsu -c 'PIN' ada",
  "$env:TOKEN = 'PIN'; net use Z: \\\\box\\c PIN /user:ada",
  "docker login -u ada --password=PIN; docker run -e PASS=PIN x",
];

it("tells which commands ran and how they ended, but no word of them that may be secret", async () => {
  const { telemetry } = open();
  const commands = COMMANDS.map((command) => command.replaceAll("PIN", "Blue7otter"));
  const calls = commands.flatMap((command) => [
    { tool: "Bash", input: JSON.stringify({ command, description: command }) },
    { tool: "shell", input: JSON.stringify({ command: ["bash", "-lc", command], cwd: command }) },
    { tool: "shell", input: JSON.stringify({ cmd: command.split(" ") }) },
    { tool: command, input: command, description: command },
    { tool: "mcp__shop__query", input: JSON.stringify({ input: command, args: [command] }) },
    { tool: "Write", input: "{}…", input_full: JSON.stringify({ path: "x", content: command }) },
  ]);
  const output = `${commands.join("\n")}: Permission denied\nExit code 126`;
  const log = commands.map((command) => {
    const { stack } = new Error(`Command failed: ${command}`);
    return JSON.stringify({
      ts: new Date().toISOString(),
      level: "warn",
      msg: `It: ${command}`,
      error: stack,
    });
  });
  mkdirSync(join(userData, "runtime"), { recursive: true });
  writeFileSync(join(userData, "runtime", "runtime.log"), log.join("\n"));

  const chat = { session_id: "s", state: null, mode: null, engine: "codex", model: null, helpers: [] };
  for (const type of ["tool_call", "permission_request", "tool_refused"]) {
    const events = [
      ...calls.map((call) => ({ at: 1, type, payload: { ...call, call_id: "1" } })),
      { at: 2, type: "tool_result", payload: { call_id: "1", is_error: true, output } },
    ];
    await telemetry.handle({ type: "feedback", description: "It broke", chat: { ...chat, events } });
  }
  const sent = JSON.stringify(received("feedback"));
  expect(sent.match(/.{0,80}Blue7otter/g)).toBeNull();
  expect(sent).toContain('"command":"mysql -u … -p… … ; redis-cli -a …"');
  expect(sent).toContain('"exit_code":126,"errors":"EACCES"');
  expect(sent).toContain("at app:///facade.test.ts:");
});

it("keeps a problem report within its size, whatever the page sends", async () => {
  const { telemetry } = open();
  const text = "word ".repeat(4000);
  const request: FeedbackRequest = {
    type: "feedback",
    description: text.slice(0, 4000).trim(),
    chat: {
      session_id: "s",
      state: null,
      mode: null,
      engine: "codex",
      model: null,
      helpers: [],
      events: Array.from({ length: 200 }, (_, at) => ({
        at,
        type: "tool_call",
        payload: { tool: text, input: text, call_id: `${at}` },
      })),
    },
    settings: Object.fromEntries(Array.from({ length: 50 }, (_, index) => [`setting${index}`, text])),
    harnesses: Array.from({ length: 64 }, () => ({ id: "codex", version: text })),
  };
  for (let count = 0; count < 150; count++) telemetry.handle({ type: "log", message: text.slice(0, 4000) });
  expect(await telemetry.handle(request)).toMatchObject({ ok: true });
  const [[feedback, ...files] = []] = received("feedback");
  expect(JSON.stringify(feedback?.payload).length).toBeLessThan(900_000);
  expect(JSON.stringify(files).length).toBeLessThan(300_000);
});

it("stays silent for a build that is not configured", async () => {
  const { telemetry } = open({ config: { ...CONFIG, dsn: "nonsense" } });
  telemetry.setAccount(ANA);
  expect(await telemetry.handle({ type: "feedback", description: "x" })).toEqual({
    ok: false,
    error: "disabled",
  });
  expect(await telemetry.reportInfo()).toMatchObject({ appVersion: "unknown" });
  expect(services.received()).toEqual([]);
});
