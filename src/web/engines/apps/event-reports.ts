/*
 * Turns session events of AI apps into telemetry. The watcher subscribes to newly added events,
 * leaves out copied batches and old events, and hands the rest to an inner reporter. That one
 * counts a usage limit as a moment and sends a listed warning with the app's version. The set of
 * warnings already sent lives as long as one subscription.
 */
import { EngineIdSchema } from "@mivo/shared/records/product-fields";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { findHarness } from "../../stores/harnesses";
import { onNewSessionEvents } from "../../stores/session-events";
import { findSession } from "../../stores/sessions";
import { sendTelemetry } from "../../telemetry/send";
import { trackMoment } from "../../telemetry/usage";

/** What happened longer ago was told when it happened. */
const RECENT_EVENT_AGE = 600_000;
const REPORTED_WARNING_CODES: ReadonlySet<string> = new Set(["codex_hook_failed"]);

/** Reports the warnings and counts the usage limits of AI apps, until the returned function is called. */
export function watchEngineEvents(): () => void {
  /** A session repeats its warnings; each is reported once. */
  const reported = new Set<string>();

  function report(sessionId: string, event: SessionEvent) {
    if (event.type === "rate_limited") {
      const engine = EngineIdSchema.safeParse(event.payload.harness);
      if (!engine.success) return;
      // Usage limits are not deduplicated: two such events count twice.
      trackMoment({ name: "engine_limit_reached", engine: engine.data });
      return;
    }
    const code = event.type === "warning" ? event.payload.code : undefined;
    if (code === undefined || !REPORTED_WARNING_CODES.has(code)) return;
    const engine = EngineIdSchema.safeParse(findSession(sessionId)?.harness);
    const key = `${sessionId}/${code}`;
    // The key is stored only once the engine is recognised, so a warning from a session that is
    // not found yet can still be reported when it repeats.
    if (!engine.success || reported.has(key)) return;
    reported.add(key);
    const engine_version = findHarness(engine.data)?.version ?? null;
    void sendTelemetry({ type: "runtime_warning", code, engine: engine.data, engine_version });
  }

  return onNewSessionEvents((added, source) => {
    if (source === "copy") return;
    // With the clock at 1,000,000, an event at 400,000 is still reported and one at 399,999 is
    // not.
    const oldest = Date.now() - RECENT_EVENT_AGE;
    for (const [sessionId, events] of added)
      for (const event of events) if (event.at >= oldest) report(sessionId, event);
  });
}
