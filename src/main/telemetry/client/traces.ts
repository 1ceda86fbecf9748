import type { CriticalTrace, StartupTrace } from "@mivo/shared/report/telemetry";
import {
  type Event,
  getClient,
  SPAN_STATUS_ERROR,
  SPAN_STATUS_OK,
  type Span,
  type SpanStatus,
  startInactiveSpan,
  startNewTrace,
} from "@sentry/core";
import type { HostApp } from "../../host";

/** The only traces there are; whatever else calls itself one is not sent. */
export const STARTUP_TRACE_NAMES = [
  "desktop.startup",
  "desktop.runtime.connect",
  "desktop.chat.open",
  "desktop.message.reply",
  "desktop.report.problem",
  "web.startup",
] as const;
export type TraceName = (typeof STARTUP_TRACE_NAMES)[number];

export const STAGE_SPAN_NAME = "web.startup.stage";

type SpanOutcome = "success" | "error" | "cancelled";
type Attributes = Readonly<Record<string, string | number | boolean | undefined>>;

type EndSpan = (outcome?: SpanOutcome, attributes?: Attributes, startup?: StartupTrace) => void;

/** Under which yes of the person a trace was started. */
export interface TraceCandidate<Consent = unknown> {
  readonly user: { readonly id: string; readonly org: string };
  readonly consent: Consent;
  /** Whether consent and account are still the same. */
  live(): boolean;
  /** Takes one trace out of what may still be sent. */
  reserve(): Promise<boolean>;
}

/** Gives nothing while no trace may be sent. */
type TraceSource = () => TraceCandidate | undefined;

const MAX_OPEN_SPANS = 200;
const MAX_OPEN_TRACES = 100;

/** Completes once the crash-report client has started, or with false when it has not. */
let gate: Promise<unknown> = Promise.resolve();
let source: TraceSource = () => undefined;
/** What each root span was started under, oldest first. */
const candidates = new Map<string, TraceCandidate>();

export function setTraceSampler(next: TraceSource): void {
  source = next;
}

export const traceSampleRate = (): number => (source() ? 1 : 0.1);

/** Measures one step. Whoever is measured never waits and never fails because of it. */
export function startTraceSpan(name: TraceName, startTime: number = Date.now()): EndSpan {
  const span = gate.then((started) => (started === false ? undefined : openRootSpan(name, startTime)));
  span.catch(() => {});
  let isEnded = false;
  return (outcome = "success", attributes = {}, startup) => {
    if (isEnded) return;
    isEnded = true;
    const endTime = Date.now();
    span
      .then((root) => root && closeRootSpan(root, { outcome, attributes, startup, startTime, endTime }))
      .catch(() => {});
  };
}

function openRootSpan(name: TraceName, startTime: number): Span | undefined {
  const client = getClient();
  if (!client || client.getOptions().enabled === false) return undefined;
  const candidate = source();
  const span = startNewTrace(() =>
    startInactiveSpan({ name, op: name, startTime, forceTransaction: true, parentSpan: null }),
  );
  if (candidate && span.isRecording()) {
    const [oldest] = candidates.keys();
    if (oldest !== undefined && candidates.size >= MAX_OPEN_SPANS) candidates.delete(oldest);
    candidates.set(span.spanContext().spanId, candidate);
  }
  return span;
}

interface SpanEnd {
  readonly outcome: SpanOutcome;
  readonly attributes: Attributes;
  readonly startup: StartupTrace | undefined;
  readonly startTime: number;
  readonly endTime: number;
}

function closeRootSpan(root: Span, { outcome, attributes, startup, startTime, endTime }: SpanEnd): void {
  root.setAttributes({ "desktop.outcome": outcome, ...attributes });
  for (const { start_ms, end_ms, ...fields } of startup?.spans ?? []) {
    if (!startup || start_ms > end_ms || end_ms > startup.elapsed_ms) continue;
    const stage = startInactiveSpan({
      name: STAGE_SPAN_NAME,
      op: STAGE_SPAN_NAME,
      startTime: startTime + start_ms,
      attributes: fields,
      parentSpan: root,
      onlyIfParent: true,
    });
    stage.setStatus(statusOf(fields.outcome));
    stage.end(startTime + end_ms);
  }
  root.setStatus(statusOf(outcome));
  root.end(startup ? startTime + startup.elapsed_ms : endTime);
}

const statusOf = (outcome: string): SpanStatus =>
  outcome === "error" ? { code: SPAN_STATUS_ERROR, message: "internal_error" } : { code: SPAN_STATUS_OK };

/**
 * Decides about a trace that is about to leave: the consent under which it was started, null when that no
 * longer holds, and nothing for a trace that was never started under one.
 */
export async function takeTraceSpan(event: Event): Promise<TraceCandidate | null | undefined> {
  const spanId = event.contexts?.trace?.span_id;
  const candidate = spanId === undefined ? undefined : candidates.get(spanId);
  if (!spanId || !candidate) return undefined;
  candidates.delete(spanId);
  return candidate.live() && (await candidate.reserve()) ? candidate : null;
}

let endStartup: EndSpan | undefined;

/** Measures from the process's first moment until the page is ready. */
export function beginDesktopStartup(started: Promise<unknown>, app: Pick<HostApp, "on">): void {
  gate = started;
  endStartup ??= startTraceSpan("desktop.startup", Date.now() - process.uptime() * 1000);
  app.on("before-quit", () => endStartup?.("cancelled"));
}

export const finishDesktopStartup = (): void => endStartup?.("success");

/** Measures one operation by how it ends. */
export async function traceOutcome<Result extends { readonly ok: boolean }>(
  name: TraceName,
  step: () => Promise<Result>,
): Promise<Result> {
  const end = startTraceSpan(name);
  try {
    const result = await step();
    end(result.ok ? "success" : "error");
    return result;
  } catch (error) {
    end("error");
    throw error;
  }
}

export interface WebStartupTrace {
  (message: CriticalTrace): void;
  /** Cancels what the page has not ended. */
  clear(): void;
}

/** Turns the page's own measurements into traces. */
export function createWebStartupTrace(): WebStartupTrace {
  const open = new Map<string, { readonly path: CriticalTrace["path"]; readonly end: EndSpan }>();
  const clear = () => {
    for (const { end } of open.values()) end("cancelled");
    open.clear();
  };
  const handle = ({ id, path, stage, attributes, startup }: CriticalTrace) => {
    if (path === "web.startup" && stage !== "cancelled" && !startup) return;
    const trace = open.get(id);
    if (stage === "start") {
      if (trace) return;
      if (open.size >= MAX_OPEN_TRACES) clear();
      open.set(id, { path, end: startTraceSpan(path, Date.now() - (startup?.elapsed_ms ?? 0)) });
    } else if (trace?.path === path) {
      open.delete(id);
      trace.end(stage, path === "desktop.chat.open" ? attributes : undefined, startup);
    }
  };
  return Object.assign(handle, { clear });
}
