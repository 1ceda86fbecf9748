import { errorMarks } from "@mivo/shared/redaction/error-marks";
import { useEffect } from "react";
import { logLine } from "../../report/crash";
import { getSessionEvents, onNewSessionEvents } from "../../stores/session-events";
import { classifyEngineError } from "./engine-error";

/** Errors older than this when the page starts were noted before. */
const ENGINE_ERROR_LOG_WINDOW_MS = 60_000;

/**
 * Notes each error that ends a coworker's work in the application's log, for as long as the page is there. The log goes with
 * reports, and the AI app's words may not.
 */
export function useEngineErrorLog(): void {
  useEffect(() => {
    const since = Date.now() - ENGINE_ERROR_LOG_WINDOW_MS;
    const noted = new Set<string>();
    return onNewSessionEvents((added) => {
      for (const [sessionId, events] of added) {
        if (!events.some(({ type }) => type === "error" || type === "done")) continue;
        const error = classifyEngineError(getSessionEvents(sessionId));
        if (!error || error.at < since) continue;
        const key = `${sessionId}:${error.seq}`;
        if (noted.has(key)) continue;
        noted.add(key);
        logLine(`Chat ${sessionId} ended on an engine error: ${error.kind}, ${errorMarks(error.raw)}`);
      }
    });
  }, []);
}
