import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { HostImage } from "../../host";
import { observeHandledErrors } from "../../process/errors";
import { captureConsole, createAppLog, recordPageConsole } from "./app-log";
import { readPhoneCallDiagnostics } from "./phone-diagnostics";
import { createDesktopReportSources, reportAttachments } from "./sources";

let folder = "";
let log = "";
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mivo-sources-"));
  log = join(folder, "runtime/runtime.log");
  await mkdir(join(folder, "runtime"));
});
afterAll(() => rm(folder, { recursive: true }));

let picture: Promise<HostImage | null> = Promise.resolve(null);
const sourcesOf = () =>
  createDesktopReportSources({
    console: { warn() {}, error() {} },
    location: { home: "/home/ana", userData: folder },
    locator: { platform: "linux", packaged: true, resourcesPath: "/opt/mivo", appPath: "" },
    run: async () => ({ status: "exited", code: 0, stdout: "mivo 1.2.3-beta.1\n", stderr: "" }),
    capture: () => picture,
  });

it("keeps the newest of the last hour", async () => {
  let now = 0;
  const appLog = createAppLog(() => now, "/home/ana");
  appLog.record("error", "old");
  now = 61 * 60_000;
  for (let entry = 0; entry < 2500; entry++) appLog.record("info", `line ${entry}`);
  const page = { on: vi.fn() };
  recordPageConsole(page, (line) => appLog.record("error", line));
  page.on.mock.calls[0]?.[1]({ level: "warning", message: "slow" });
  page.on.mock.calls[0]?.[1]({ level: "info", message: "fine" });
  const written = vi.fn();
  const console = { warn: written, error: written };
  captureConsole(console, appLog);
  console.warn("in /home/ana/x", 5, Object.create(null));

  const lines = (await appLog.lastHour()).split("\n");
  expect(lines).toHaveLength(2000);
  expect(lines[0]).toBe("1970-01-01T01:01:00.000Z info line 502");
  expect(lines.at(-1)).toBe("1970-01-01T01:01:00.000Z warn in ~/x 5 [object Object]");
  expect(appLog.recentErrors()).toEqual(["1970-01-01T01:01:00.000Z error renderer warning: slow"]);
  expect(written).toHaveBeenCalledTimes(1);
});

it.each([
  ["Uncaught TypeError: Ana's\nletter\n    at open (mivo://app/x.js:1:2)", "Uncaught TypeError"],
  ["Uncaught (in promise) Ana's letter", "Uncaught (in promise)"],
  ["Could not draw Error: Ana's letter", "Could not draw Error"],
  ["Uncaught RangeError", "Uncaught RangeError"],
  ["Slow: 3 s", "Slow: 3 s"],
])("keeps of the page's console line %j what no error said", (message, kept) => {
  const page = { on: vi.fn() };
  const record = vi.fn();
  recordPageConsole(page, record);
  page.on.mock.calls[0]?.[1]({ level: "error", message });
  expect(record).toHaveBeenCalledWith(`renderer error: ${kept}`);
});

const lineAt = (ts: unknown, fields: object = {}) =>
  JSON.stringify({ ts, level: "info", msg: "x", ...fields });

it("says why there is no log of the Runtime", async () => {
  const { runtimeLog } = sourcesOf();
  const failed = vi.fn();
  expect(await runtimeLog(failed)).toContain("missing (ENOENT)");
  await writeFile(log, "");
  expect(await runtimeLog(failed)).toBe("Runtime log file is empty.");
  await writeFile(log, `${lineAt(Date.now() - 3_700_000)}\nno time here\n`);
  expect(await runtimeLog(failed)).toBe("No Runtime log lines were recorded in the last hour.");
  expect(failed).not.toHaveBeenCalled();
  await writeFile(log, lineAt(Date.now(), { text: "x".repeat(100_000) }));
  expect(await runtimeLog(failed)).toMatch(/^A line of \d+ characters was left out.$/);
  await rm(log);
  await mkdir(log);
  expect(await runtimeLog(failed)).toContain("Runtime log read failed (EISDIR)");
  expect(failed).toHaveBeenCalledWith(expect.anything(), "report.runtime_log.read");
  await rm(log, { recursive: true });
});

it("takes as much of a long log as a report has room for", async () => {
  const now = new Date().toISOString();
  const line = lineAt(now, { token: "hunter2", cwd: "/home/ana/x", to: "bob@example.org" });
  await writeFile(log, `${`${line}\n`.repeat(60_000)}${lineAt(Date.now(), { msg: "last" })}`);
  const [attachment, ...others] = await reportAttachments(sourcesOf(), {}, () => {}, null);
  const text = String(attachment?.data);
  expect(others).toEqual([]);
  expect(text.length).toBeLessThanOrEqual(75_000);
  expect(text.length).toBeGreaterThan(70_000);
  expect(text.split("\n").at(0)).toBe(text.split("\n").at(-2));
  expect(text).toMatch(/"msg":"last"\}$/);
  expect(text).not.toMatch(/hunter2|\/home\/ana|bob@/);
});

it("finds what the Runtime logged of a request before it timed out", async () => {
  const id = "0".repeat(32);
  const stage = (ts: string, elapsed_ms: number) =>
    lineAt(ts, { msg: "MCP record read stage", correlation_id: id, stage: "handler", elapsed_ms, more: 1 });
  const lines = [
    stage("2026-03-01T12:00:00Z", 1),
    stage("2026-03-01T12:00:01Z", 2),
    stage("2026-03-01T12:00:02Z", 3),
  ];
  await writeFile(log, lines.join("\n"));
  const { recordReadStage, slowRequestStages } = sourcesOf();
  const timedOutAt = Date.parse("2026-03-01T12:00:01Z");
  expect(await recordReadStage(id, timedOutAt, false)).toEqual({ stage: "handler", elapsed_ms: 2 });
  expect(await recordReadStage(id, timedOutAt, true)).toBeNull();
  expect(await slowRequestStages(id, timedOutAt)).toBeNull();
});

it("reads version and configuration of the Runtime", async () => {
  const sources = sourcesOf();
  expect(await sources.runtimeVersion()).toBe("1.2.3-beta.1");
  expect(await sources.runtimeConfig()).toBeNull();
  await writeFile(
    join(folder, "runtime/runtime.toml"),
    '[env]\nHIDDEN = "abc"\n[log]\nfolder = "/home/ana/x"\n',
  );
  expect(await sources.runtimeConfig()).toBe('[env]\nHIDDEN=[redacted]\n[log]\nfolder = "~/x"\n');
});

it("keeps the picture that the person saw, once it is small enough", async () => {
  const sized = (width: number, height: number, bytesAPixel: number): HostImage => ({
    isEmpty: () => false,
    size: () => ({ width, height }),
    resize: (size) => sized(size.width, size.height, bytesAPixel),
    toJpeg: async () => new Uint8Array(Math.round(width * height * bytesAPixel)),
    toPng: async () => new Uint8Array(),
  });
  const sources = sourcesOf();
  picture = Promise.resolve(sized(3840, 2160, 0.1));
  expect(await sources.preview()).toHaveLength(4 * Math.ceil((960 * 540 * 0.1) / 3));
  picture = Promise.resolve(null);
  expect(await sources.screenshot()).toHaveLength(960 * 540 * 0.1);
  sources.discard();
  expect(await sources.screenshot()).toBeNull();
  picture = Promise.resolve(sized(3840, 2160, 1000));
  expect(await sources.preview()).toBeNull();
  vi.useFakeTimers();
  picture = new Promise(() => {});
  const late = sources.preview();
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(await late).toBeNull();
});

it("tells of phone calls how they went, in known fields, and follows no link", async () => {
  const reported = vi.fn(async () => {});
  observeHandledErrors(reported);
  const turn = {
    stages_ms: {
      started: 0,
      ended: 1,
      first_mic_pcm: null,
      first_reply_queued: null,
      first_reply_sent: null,
    },
    stats: {
      rtt_ms: 1,
      jitter_ms: 1,
      ingress_loss_fraction: 0,
      egress_loss_fraction: null,
      mic_packets_lost: 0,
      turn_path: "udp",
    },
    markers: { false_stop: false, clipped_start: true },
    complete: true,
  };
  const current = join(folder, "phone-call-diagnostics.jsonl");
  const line = `${JSON.stringify({ ...turn, said: "private" })}\n`;
  await writeFile(current, `${line.repeat(8000)}{"cut":`);
  const text = await readPhoneCallDiagnostics(current);
  expect(new Set(text.trim().split("\n"))).toEqual(new Set([JSON.stringify(turn)]));
  expect(text.length).toBeGreaterThan(124_000);
  expect(text.length).toBeLessThanOrEqual(125_000);

  const link = join(folder, "phone-call-diagnostics.1.jsonl");
  await symlink(current, link);
  const names = async (kind: { report_kind?: "feedback" }) =>
    (await reportAttachments(sourcesOf(), kind, () => {}, null)).map(({ filename }) => filename);
  expect(await names({})).toEqual(["runtime.log", "phone-call-diagnostics.jsonl"]);
  expect(reported).toHaveBeenCalledTimes(1);
  expect(await names({ report_kind: "feedback" })).toEqual(["runtime.log"]);
  expect(await readPhoneCallDiagnostics(join(folder, "missing"))).toBe("");
  expect(reported).toHaveBeenCalledTimes(1);
});
