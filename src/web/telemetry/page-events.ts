import { redactText } from "@mivo/shared/redaction/report-redact";
import type { HandledReport, PageTransition, RuntimeWarning } from "@mivo/shared/report/contract";
import { errorTree } from "@mivo/shared/report/error-tree";
import {
  eventBreadcrumbs,
  handledContexts,
  handledException,
  handledFingerprint,
  handledTags,
} from "@mivo/shared/report/event-shape";
import { pageTransitionFor } from "@mivo/shared/report/handled-detail";
import { normalizeFrameFile, parseStackFrames } from "@mivo/shared/report/stack";
import type { CrashReport, TelemetryRequest, TelemetryResult } from "@mivo/shared/report/telemetry";
import { RuntimeErrorCodeSchema } from "@mivo/shared/runtime/protocol/error-codes";
import { type ExceptionValue, isUnhandledRejection, shapeExceptionValue } from "./exception-value";

/** What the page reads and writes of the crash-report client's events. */
export interface CrashEvent {
  readonly level?: string;
  readonly message?: string;
  readonly exception?: { readonly values?: readonly ExceptionValue[] };
  readonly fingerprint?: readonly string[];
  readonly tags?: Readonly<Record<string, unknown>>;
  readonly contexts?: Readonly<Record<string, unknown>>;
  readonly breadcrumbs?: readonly unknown[];
  readonly extra?: Readonly<Record<string, unknown>>;
  readonly debug_meta?: { readonly images?: readonly { readonly code_file?: string }[] };
  readonly logentry?: unknown;
}

/** Takes the event of an error report, with the error that caused it. */
type CrashReportHook = (event: CrashEvent, cause: unknown, isWarning: boolean) => TelemetryResult;

let crashReportHook: CrashReportHook | undefined;

/** Installed by the crash-report client once it has started; returns what takes this hook out again. */
export function installCrashReportHook(hook: CrashReportHook): () => void {
  crashReportHook = hook;
  return () => {
    if (crashReportHook === hook) crashReportHook = undefined;
  };
}

/**
 * Hands an error report to the crash-report client. Undefined for any other request, and while there is no
 * client. `pageTransition` belongs to a crash that a change of screen caused.
 */
export function errorEventFor(
  request: TelemetryRequest,
  cause?: unknown,
  pageTransition?: PageTransition,
): TelemetryResult | undefined {
  if (crashReportHook === undefined) return undefined;
  const report = (event: CrashEvent, isWarning = false) =>
    crashReportHook?.(postProcessEvent(event, cause), cause, isWarning);
  switch (request.type) {
    case "crash":
      return report(crashEvent(request, cause, pageTransition));
    case "handled":
      return report(handledEvent(request));
    case "runtime_warning":
      return request.code === "codex_hook_failed" ? report(warningEvent(request), true) : { ok: true };
    case "limits_compile_failed":
      return report(limitsEvent(request.code), true);
    default:
      return undefined;
  }
}

function crashEvent(
  { kind, activity, context, stack }: CrashReport,
  cause: unknown,
  pageTransition: PageTransition | undefined,
): CrashEvent {
  const isRejection = kind === "unhandledrejection";
  const ownStack = !isRejection && cause instanceof Error ? cause.stack : undefined;
  const frames = parseStackFrames(stack ?? ownStack ?? "", "");
  const value = {
    type: isRejection ? "NonErrorRejection" : "Error",
    value: isRejection && typeof cause === "string" ? cause : `renderer:${kind}`,
    ...(isRejection && { mechanism: { type: "onunhandledrejection", handled: false } }),
    ...(frames.length > 0 && { stacktrace: { frames } }),
  };
  return {
    level: "error",
    exception: { values: [value] },
    tags: { crash_kind: kind, ...(pageTransition && { error_site: "shell.page-transition" }) },
    contexts: { report: context, ...(pageTransition && { page_transition: pageTransition }) },
    ...eventBreadcrumbs({ activity }, ""),
  };
}

function handledEvent(report: HandledReport): CrashEvent {
  const { site, code } = report;
  const session_state = report.state ?? "unknown";
  const message = report.message && redactText(report.message, "").slice(0, 500);
  return {
    level: "error",
    message: `handled:${code}`,
    ...handledException(report, ""),
    ...eventBreadcrumbs(report, ""),
    fingerprint: handledFingerprint(report),
    tags: {
      crash_kind: "handled",
      site,
      code,
      error_site: site,
      error_code: code,
      session_state,
      ...handledTags(report),
    },
    contexts: { report: { ...report.context, session_state }, ...handledContexts(report, message) },
  };
}

function warningEvent({ code, engine, engine_version }: RuntimeWarning): CrashEvent {
  return {
    level: "warning",
    message: `runtime:${code}`,
    fingerprint: ["runtime-warning", code],
    tags: {
      crash_kind: "runtime_warning",
      warning_code: code,
      engine,
      ...(engine_version !== null && { engine_version }),
    },
    contexts: { runtime_warning: { code, engine, engine_version } },
  };
}

function limitsEvent(code: string): CrashEvent {
  return {
    level: "error",
    message: `limits:${code}`,
    fingerprint: ["limits-compile-failed", code],
    tags: { crash_kind: `limits_compile_failed:${code}`, failure_code: code },
    contexts: { limits_compile: { code } },
  };
}

/**
 * What every event of the page passes before it leaves, also those that the client captured by itself: only a
 * rejection that nobody handled keeps its own text, all else is told by its category. `isBudgeted` leaves out
 * texts that are too long.
 */
export function postProcessEvent(event: CrashEvent, cause?: unknown, isBudgeted = false): CrashEvent {
  const checked = withoutForeignTransition(event);
  const values = checked.exception?.values ?? [];
  if (values.length === 0) return checked;

  const category = categoryOf(checked, values);
  const needsTree = values.some(isUnhandledRejection) && (cause !== undefined || isBudgeted);
  const tree = needsTree ? errorTree(cause, values) : undefined;
  const facts = { category, cause, isBudgeted, isOnlyValue: values.length === 1, tree };
  const { logentry: _, extra, debug_meta, ...rest } = checked;
  return {
    ...rest,
    ...(rest.message !== undefined && { message: category }),
    exception: { values: values.map((value) => shapeExceptionValue(value, facts)) },
    ...(extra && { extra: withoutKey(extra, "__serialized__") }),
    ...(debug_meta && { debug_meta: { ...debug_meta, images: debug_meta.images?.map(withPlainFile) } }),
  };
}

function withoutForeignTransition(event: CrashEvent): CrashEvent {
  const { page_transition, ...contexts } = event.contexts ?? {};
  const isOwn = pageTransitionFor(String(event.tags?.error_site), page_transition) !== undefined;
  return page_transition === undefined || isOwn ? event : { ...event, contexts };
}

function withoutKey(record: Readonly<Record<string, unknown>>, key: string) {
  const { [key]: _, ...rest } = record;
  return rest;
}

const withPlainFile = <Image extends { readonly code_file?: string }>(image: Image) =>
  image.code_file === undefined ? image : { ...image, code_file: normalizeFrameFile(image.code_file, "") };

function categoryOf({ tags }: CrashEvent, values: readonly ExceptionValue[]): string {
  const handledCode = RuntimeErrorCodeSchema.safeParse(tags?.error_code ?? tags?.code).data;
  if (handledCode !== undefined) return `handled:${handledCode}`;
  const says = (text: string) => values.some(({ value }) => value === text);
  if (values.some(isUnhandledRejection) || says("renderer:unhandledrejection")) {
    return "renderer:unhandledrejection";
  }
  return says("renderer:render") ? "renderer:render" : "renderer:error";
}
