import { stderr } from "node:process";
import { inspect } from "node:util";
import type { SentryClient } from "./client/client";
import type { Telemetry } from "./facade";
import { settleWithin } from "./health";

const REPORT_MS = 3000;
const MECHANISMS = { error: "onuncaughtexception", unhandledrejection: "onunhandledrejection" } as const;

type ErrorListener = (error: unknown) => void;

/** The process, as far as it tells of errors that nobody caught. */
interface FailingProcess {
  on(event: "uncaughtException" | "unhandledRejection", listener: ErrorListener): unknown;
  off(event: "uncaughtException" | "unhandledRejection", listener: ErrorListener): unknown;
  exitCode?: number | string | null | undefined;
}

interface MainCrashOptions {
  readonly process: FailingProcess;
  readonly telemetry: Pick<Telemetry, "crash" | "endSession">;
  readonly client: Pick<SentryClient, "getSentryClient" | "captureUncaught" | "flush">;
  readonly exit: (code: number) => void;
}

/**
 * Reports errors of the main process that nobody caught. An exception ends the app, as it would without this, once
 * its report has had a moment to leave; after a rejection the app goes on. Returns what takes the listeners out.
 */
export function installMainCrashReports({ process, telemetry, client, exit }: MainCrashOptions): () => void {
  const report = async (error: unknown, kind: keyof typeof MECHANISMS): Promise<void> => {
    // Not by the console: reports take up what that says.
    stderr.write(`${inspect(error)}\n`);
    if (client.getSentryClient()) {
      client.captureUncaught(error, MECHANISMS[kind]);
      // The session may have ended long ago, and would wait for nothing then.
      await Promise.all([client.flush(REPORT_MS), telemetry.endSession("crashed")]);
      return;
    }
    const result = await telemetry.crash(kind, "main", error instanceof Error ? error.stack : undefined);
    if (!result.ok && result.error === "failed") console.error("Mivo could not send a crash report");
    await telemetry.endSession("crashed");
  };

  let isEnding = false;
  const onException = async (error: unknown) => {
    if (isEnding) return;
    isEnding = true;
    await settleWithin(report(error, "error"), undefined, REPORT_MS);
    exit(1);
  };
  const onRejection = (error: unknown) => {
    process.exitCode = 1;
    report(error, "unhandledrejection").catch(() => {});
  };
  process.on("uncaughtException", onException);
  process.on("unhandledRejection", onRejection);
  return () => {
    process.off("uncaughtException", onException);
    process.off("unhandledRejection", onRejection);
  };
}
