import { activityBreadcrumbs } from "@mivo/shared/report/activity";
import type { PageTransition } from "@mivo/shared/report/contract";
import { eventBreadcrumbs } from "@mivo/shared/report/event-shape";
import type { HandledContext } from "@mivo/shared/report/handled";
import { errorClassName, parseStackFrames } from "@mivo/shared/report/stack";
import { type CrashKind, LOG_LINE_LIMIT } from "@mivo/shared/report/telemetry";
import { causeChain } from "@mivo/shared/values/cause-chain";
import { bridgeOf } from "../device/bridge";
import type { ExceptionValue } from "../telemetry/exception-value";
import { sendHandledReport } from "../telemetry/handled";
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

/** Reports what code caught. A change of screen that failed is a crash all the same: the old screen may still show. */
export function reportCaught(error: unknown, context: HandledContext): void {
  const { pageTransition } = context;
  if (pageTransition?.promise === "updateCallbackDone")
    reportCrash("unhandledrejection", error, pageTransition);
  else sendHandledReport(error, context, reportContext);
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
  const mechanism = { type: `auto.browser.global_handlers.${handler}`, handled: false };
  const errors = causeChain(cause).filter((error) => error instanceof Error);
  const values =
    errors[0] === cause
      ? errors.slice(0, MAX_ERRORS).map((error, index) => errorValue(error, index, mechanism))
      : [{ type: isRejection ? "UnhandledRejection" : "Error", value: "", mechanism }];
  // The service wants the first cause first.
  const event = { level: "error", exception: { values: values.toReversed() }, ...eventBreadcrumbs({}, "") };
  sendEvent(postProcessEvent(event, cause, true));
}

/** An error with five causes at most. */
const MAX_ERRORS = 6;

function errorValue(
  error: Error,
  index: number,
  mechanism: NonNullable<ExceptionValue["mechanism"]>,
): ExceptionValue {
  const frames = parseStackFrames(error.stack ?? "", "");
  const link = { type: "chained", source: "cause", exception_id: index, parent_id: index - 1 };
  return {
    type: errorClassName(error),
    value: error.message,
    mechanism: index === 0 ? { ...mechanism, exception_id: 0 } : link,
    ...(frames.length > 0 && { stacktrace: { frames } }),
  };
}
