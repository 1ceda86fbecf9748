import { activityBreadcrumbs } from "@mivo/shared/report/activity";
import type { PageTransition } from "@mivo/shared/report/contract";
import { eventBreadcrumbs } from "@mivo/shared/report/event-shape";
import { errorClassName, parseStackFrames } from "@mivo/shared/report/stack";
import { type CrashKind, LOG_LINE_LIMIT } from "@mivo/shared/report/telemetry";
import { bridgeOf } from "../device/bridge";
import {
  type CrashEvent,
  errorEventFor,
  installCrashReportHook,
  postProcessEvent,
} from "../telemetry/page-events";
import { sendTelemetry } from "../telemetry/send";
import { reportContext } from "./context";

/** Writes a line into the application's log. */
export const logLine = (message: string): void =>
  void sendTelemetry({ type: "log", message: message.slice(0, LOG_LINE_LIMIT) });

const reported = new WeakSet<object>();

/** Reports a crash, once for each error. The transition belongs to one that a change of screen caused. */
export function reportCrash(
  kind: Exclude<CrashKind, "error">,
  error: unknown,
  pageTransition?: PageTransition,
): void {
  if (typeof error === "object" && error !== null) {
    if (reported.has(error)) return;
    reported.add(error);
  }
  const activity = [...activityBreadcrumbs()];
  errorEventFor({ type: "crash", kind, context: reportContext(), activity }, error, pageTransition);
}

/** For errors of views: React hands them over instead of writing them to the console. */
export function reportRenderError(error: unknown): void {
  console.error(error);
  reportCrash("render", error);
}

let isStarted = false;

/** Has crashes and handled errors reported by the main process, which asks for consent, scrubs and sends. */
export function initRendererCrashReporting(target: Window): void {
  if (isStarted || !bridgeOf()?.crashEvent) return;
  isStarted = true;
  installCrashReportHook((event) => {
    sendEvent(event);
    return { ok: true };
  });
  target.addEventListener("error", ({ error }) => captureUncaught(error, "onerror"));
  target.addEventListener("unhandledrejection", ({ reason }) =>
    captureUncaught(reason, "onunhandledrejection"),
  );
}

function sendEvent(event: CrashEvent): void {
  const report = { ...reportContext(), ...Object(event.contexts?.report) };
  const whole = { ...event, contexts: { ...event.contexts, report } };
  bridgeOf()
    ?.crashEvent(whole)
    .catch(() => {});
}

function captureUncaught(cause: unknown, handler: "onerror" | "onunhandledrejection"): void {
  const isRejection = handler === "onunhandledrejection";
  // The browser also tells of things that nobody threw, such as a late resize.
  if (!isRejection && (cause === undefined || cause === null)) return;
  const isError = cause instanceof Error;
  const frames = isError ? parseStackFrames(cause.stack ?? "", "") : [];
  const value = {
    type: isError ? errorClassName(cause) : isRejection ? "UnhandledRejection" : "Error",
    value: isError ? cause.message : "",
    mechanism: { type: `auto.browser.global_handlers.${handler}`, handled: false },
    ...(frames.length > 0 && { stacktrace: { frames } }),
  };
  const event = { level: "error", exception: { values: [value] }, ...eventBreadcrumbs({}, "") };
  sendEvent(postProcessEvent(event, cause, true));
}
