import {
  type ChatTraceAttributes,
  type CriticalTrace,
  MAX_STARTUP_MS,
  STARTUP_SPAN_LIMIT,
  type StartupSpan,
  type StartupStage,
  type TraceOutcome,
} from "@mivo/shared/report/telemetry";
import { useEffect, useRef } from "react";
import { sendTelemetry } from "./send";

// How long a person waits: for the page to start, for a chat to open.

type TraceEnd = Exclude<CriticalTrace["stage"], "start">;
export type EndTrace = (stage?: TraceEnd, attributes?: ChatTraceAttributes) => void;

const sendTrace = (trace: Omit<CriticalTrace, "type">) =>
  void sendTelemetry({ type: "critical_trace", ...trace });

/** Measures until the returned function is called. */
export function startCriticalTrace(path: Exclude<CriticalTrace["path"], "web.startup">): EndTrace {
  const id = crypto.randomUUID();
  let isEnded = false;
  sendTrace({ id, path, stage: "start" });
  return (stage = "success", attributes) => {
    if (isEnded) return;
    isEnded = true;
    sendTrace({ id, path, stage, ...(attributes && { attributes }) });
  };
}

// The page's start

type OpenSpan = Pick<StartupSpan, "sync_stage" | "start_ms"> & Partial<StartupSpan>;
type SpanCounts = Pick<StartupSpan, "row_count" | "byte_count">;
type EndStartupSpan = (outcome: TraceOutcome, counts?: () => SpanCounts) => void;

let startup: { readonly id: string; readonly spans: OpenSpan[] } | "ended" | undefined;

/** Whole milliseconds since the page began to load; undefined once that is too long ago to tell anything. */
function sincePageStart(): number | undefined {
  const elapsed = Math.floor(performance.now());
  return elapsed <= MAX_STARTUP_MS ? elapsed : undefined;
}

export function beginStartupTrace(): void {
  const elapsed_ms = sincePageStart();
  if (startup || elapsed_ms === undefined) return;
  startup = { id: crypto.randomUUID(), spans: [] };
  sendTrace({ id: startup.id, path: "web.startup", stage: "start", startup: { elapsed_ms, spans: [] } });
}

/** Measures one stage of the start; null when the start is over. `counts` are only taken when they are wanted. */
export function startStartupSpan(sync_stage: StartupStage): EndStartupSpan | null {
  const running = startup;
  const start_ms = sincePageStart();
  if (!running || running === "ended" || start_ms === undefined) return null;
  if (running.spans.length >= STARTUP_SPAN_LIMIT) return null;
  const index = running.spans.push({ sync_stage, start_ms }) - 1;
  return (outcome, counts) => {
    const end_ms = sincePageStart();
    const span = running.spans[index];
    if (startup !== running || !span || span.outcome || end_ms === undefined) return;
    running.spans[index] = { ...span, ...counts?.(), outcome, end_ms };
  };
}

function endStartupTrace(): void {
  const running = startup;
  if (!running || running === "ended") return;
  startup = "ended";
  const now = sincePageStart();
  if (now === undefined) return;
  const spans = running.spans.map((span) => ({ end_ms: now, outcome: "cancelled" as const, ...span }));
  sendTrace({
    id: running.id,
    path: "web.startup",
    stage: "success",
    startup: { elapsed_ms: now, spans },
  });
}

/** Ends the trace of the start once what a person waits for is there. */
export function useStartupTraceEnd(isReady: boolean): void {
  useEffect(() => {
    if (isReady) endStartupTrace();
  }, [isReady]);
}

/** What measures the start looks for it. */
export const READY_MARK = "mivo.ready";

let hasToldReady = false;

/** Tells the main process, once, that there is something for the person to see and do. */
export function useCriticalReady(isReady: boolean): void {
  useEffect(() => {
    if (!isReady || hasToldReady) return;
    hasToldReady = true;
    performance.mark(READY_MARK);
    void sendTelemetry({ type: "critical_ready" });
  }, [isReady]);
}

// Opening a chat

/** Measures from opening a session's chat until `attributes` tells how that went; null while it is not known. */
export function useChatOpenTrace(sessionId: string, attributes: ChatTraceAttributes | null): void {
  const end = useRef<EndTrace | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another session is another opening.
  useEffect(() => {
    const endThis = startCriticalTrace("desktop.chat.open");
    end.current = endThis;
    return () => endThis("cancelled");
  }, [sessionId]);
  useEffect(() => {
    if (!attributes || !end.current) return;
    end.current(attributes.outcome === "error" ? "error" : "success", attributes);
    end.current = null;
  }, [attributes]);
}
