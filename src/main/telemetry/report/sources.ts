import { join } from "node:path";
import { redactConfigEnv } from "@mivo/shared/redaction/config-redact";
import { redactText } from "@mivo/shared/redaction/report-redact";
import type { Attachment } from "@sentry/core";
import type { HostImage } from "../../host";
import { emitLogRecord, setLogLineSink } from "../../process/log";
import type { ProcessRunner } from "../../process/runner";
import { locateMivo, type RuntimeLocator } from "../../runtime/locate";
import { runtimeDirectory, runtimeTomlPath } from "../../runtime/paths";
import type { ContactScrub } from "../client/privacy";
import { settleWithin } from "../health";
import { type AppLog, captureConsole, createAppLog } from "./app-log";
import { readLogTail } from "./file-tail";
import { phoneCallAttachments } from "./phone-diagnostics";
import { findReadStage, findSlowRequestStages, type LogFailure, reportRuntimeLog } from "./runtime-log";
import { reportJpeg } from "./screenshot";

// What this computer can tell a report. Nothing here sends anything.

interface ReportSourcesOptions {
  readonly home: string;
  readonly runtimeLog: string;
  readonly runtimeToml: string;
  readonly now: () => number;
  readonly appLog: AppLog;
  /** What the Runtime's tool prints, or null when it fails. */
  readonly runRuntime: (args: readonly string[]) => Promise<string | null>;
  /** A picture of the window, or null while there is none. */
  readonly capture: () => Promise<HostImage | null>;
}

/** A window that is not being drawn may never give its picture, and the person waits for it. */
const PICTURE_MS = 5000;

const VERSION_LINE = /^mivo (\d+\.\d+\.\d+(?:[-+][a-zA-Z0-9.+-]+)?)\s*$/;

export type ReportSources = ReturnType<typeof createReportSources> & {
  readonly phoneCallDiagnostics?: () => Promise<readonly Attachment[]>;
};

export function createReportSources(options: ReportSourcesOptions) {
  const { home, runtimeLog, appLog, now } = options;
  const redact: ContactScrub = (text, ownEmail) => redactText(text, home, ownEmail);
  /** The picture that the person has seen: it goes with the report, or none does. */
  let screenshot: Uint8Array | null = null;
  /** Stays the same as long as this process runs; a slow tool is not started again for each who asks. */
  let version: Promise<string | null> | undefined;
  const readVersion = async (): Promise<string | null> => {
    const printed = await options.runRuntime(["--version"]).catch(() => null);
    const found = VERSION_LINE.exec(printed?.trim() ?? "")?.[1] ?? null;
    if (found === null) version = undefined;
    return found;
  };

  return {
    redact,
    appLog: appLog.lastHour,
    appErrors: appLog.recentErrors,
    /** Notes an error that the page told of. */
    record(message: string, isFromPageConsole = false): void {
      appLog.record("error", message);
      if (!isFromPageConsole) emitLogRecord("renderer", "error", message);
    },
    runtimeLog: (onFailure: LogFailure = () => {}): Promise<string> =>
      reportRuntimeLog(runtimeLog, now(), (text) => redact(text), onFailure),
    recordReadStage: (correlationId: string, timedOutAt: number, isScheduleCheck: boolean) =>
      findReadStage(runtimeLog, correlationId, timedOutAt, isScheduleCheck),
    slowRequestStages: (correlationId: string, timedOutAt: number) =>
      findSlowRequestStages(runtimeLog, correlationId, timedOutAt),
    /** The Runtime's configuration without what it sets in environments; null when it cannot be read. */
    async runtimeConfig(): Promise<string | null> {
      try {
        return redact(redactConfigEnv(await readLogTail(options.runtimeToml)));
      } catch {
        return null;
      }
    },
    runtimeVersion(): Promise<string | null> {
      version ??= readVersion();
      return version;
    },
    /** Takes a picture of the window and keeps it for the next report; as base64, or null. */
    async preview(): Promise<string | null> {
      try {
        const picture = await settleWithin(options.capture(), null, PICTURE_MS);
        screenshot = picture && (await reportJpeg(picture));
      } catch {
        screenshot = null;
      }
      return screenshot && Buffer.from(screenshot).toString("base64");
    },
    screenshot: async (): Promise<Uint8Array | null> => screenshot,
    discard(): void {
      screenshot = null;
    },
  };
}

interface DesktopSourcesOptions {
  readonly console: Pick<Console, "warn" | "error">;
  readonly location: { readonly home: string; readonly userData: string };
  readonly locator: RuntimeLocator;
  readonly run: ProcessRunner;
  readonly capture: ReportSourcesOptions["capture"];
}

/** The sources of this run. From now on the application's log is kept for them. */
export function createDesktopReportSources(options: DesktopSourcesOptions) {
  const { location, locator, run, capture } = options;
  const { home, userData } = location;
  const appLog = createAppLog(Date.now, home);
  captureConsole(options.console, appLog);
  setLogLineSink((line) => appLog.record("info", line));
  const sources = createReportSources({
    home,
    runtimeLog: join(runtimeDirectory(location), "runtime.log"),
    runtimeToml: runtimeTomlPath(location),
    now: Date.now,
    appLog,
    capture,
    async runRuntime(args) {
      const result = await run(locateMivo(locator), args);
      return result.status === "exited" && result.code === 0 ? result.stdout : null;
    },
  });
  return { ...sources, phoneCallDiagnostics: () => phoneCallAttachments(userData) };
}

/** What goes with a problem report; a word of feedback tells nothing of phone calls. */
export async function reportAttachments(
  sources: Pick<ReportSources, "runtimeLog" | "phoneCallDiagnostics">,
  { report_kind }: { readonly report_kind?: "feedback" | undefined },
  onFailure: LogFailure,
  screenshot: Uint8Array | null,
): Promise<readonly Attachment[]> {
  const runtimeLog = await sources.runtimeLog(onFailure);
  const phoneCalls = report_kind === undefined ? await sources.phoneCallDiagnostics?.() : undefined;
  return [
    ...(screenshot ? [{ filename: "screenshot.jpg", data: screenshot, contentType: "image/jpeg" }] : []),
    { filename: "runtime.log", data: runtimeLog, contentType: "text/plain" },
    ...(phoneCalls ?? []),
  ];
}
