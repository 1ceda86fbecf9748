import { ENGINE_IDS, type EngineId } from "@mivo/shared/records/product-fields";
import type { QuotaWindow } from "@mivo/shared/runtime/protocol/harness";
import { LONGEST_TIMER_MS } from "@mivo/shared/values/schedule";
import { z } from "zod";
import type { RuntimeContext } from "../context";
import type { PlanUsage } from "./harnesses";
import type { PlanWindow } from "./unsettled";

const PLAN_USAGE = "_plan_usage";
const PlanUsageSchema: z.ZodType<PlanUsage> = z.object({
  at: z.number(),
  windows: z.array(
    z.object({
      kind: z.enum(["five_hour", "weekly"]),
      model: z.string().nullable(),
      used_percent: z.number().nullable(),
      resets_at: z.number().nullable(),
    }),
  ),
});
/** By AI app: until when its usage limits count no more. */
const LIMITS_OVER = "_limits_over";
const LimitsOverSchema = z.object({ at: z.number() });

/** How much of the person's plans the AI apps have used, and which of them can do nothing until a limit ends. */
export function createPlanLimits({ database, records, notices, now }: RuntimeContext) {
  const selectLimit = database.prepare<[string], { at: number; resets_at: number | null }>(
    `SELECT at, json_extract(payload_json, '$.resets_at') AS resets_at FROM events
     WHERE type = 'rate_limited' AND json_extract(payload_json, '$.harness') = ?
     ORDER BY at DESC, session_id DESC, seq DESC LIMIT 1`,
  );
  // The list of types is that of the index.
  const selectLaterWork = database.prepare<{ id: string; at: number }, unknown>(
    `SELECT 1 FROM sessions WHERE harness_id = @id AND state = 'done' AND last_event_at > @at AND EXISTS (
       SELECT 1 FROM events WHERE session_id = sessions.id AND at > @at AND type = 'done'
         AND type IN ('done', 'error', 'rate_limited', 'permission_request', 'permission_resolved')) LIMIT 1`,
  );
  /** Rings when the next of the known limits is over. */
  let alarm: NodeJS.Timeout | undefined;

  const overAt = (id: EngineId) => records.own(LIMITS_OVER, id, LimitsOverSchema)?.value?.at ?? 0;

  /** The limit that the app last reported; null when it has ended or was forgotten, or the app has worked since. */
  function current(id: EngineId): { readonly at: number; readonly resets_at: number } | null {
    const { at, resets_at } = selectLimit.get(id) ?? { at: 0, resets_at: null };
    if (resets_at === null || resets_at <= now() || at <= overAt(id)) return null;
    if (selectLaterWork.get({ id, at })) return null;
    return { at, resets_at };
  }

  function watch(): void {
    clearTimeout(alarm);
    const ends = ENGINE_IDS.flatMap((id) => current(id)?.resets_at ?? []);
    if (ends.length === 0) return;
    alarm = setTimeout(tell, Math.min(Math.min(...ends) - now(), LONGEST_TIMER_MS));
    alarm.unref();
  }
  /** Whoever shows the AI apps looks again. */
  function tell(): void {
    notices.publish({ type: "tools" });
    watch();
  }

  const usage = (id: EngineId) => records.own(PLAN_USAGE, id, PlanUsageSchema)?.value ?? null;

  return {
    current,
    usage,
    watch,
    stop: () => clearTimeout(alarm),
    start() {
      notices.subscribe((notice) => {
        // Once it is stored.
        if (notice.type === "event" && notice.event.type === "rate_limited") setImmediate(tell);
      });
    },
    noteUsage(id: EngineId, windows: readonly PlanWindow[]): void {
      records.put(PLAN_USAGE, id, { at: now(), windows: windows.map((window) => ({ ...window })) });
    },
    /** Of the whole app, as long as the window has not begun anew. */
    window(id: EngineId, kind: PlanWindow["kind"]): QuotaWindow | null {
      const found = usage(id)?.windows.find((window) => window.kind === kind && window.model === null);
      if (!found || found.used_percent === null || (found.resets_at ?? Infinity) <= now()) return null;
      return { used_percent: found.used_percent, resets_at: found.resets_at };
    },
    /** The next work shows whether the plan is still used up. */
    end: (id: EngineId) => void records.put(LIMITS_OVER, id, { at: now() }),
    /** The app works with another account now. */
    forget(id: EngineId): void {
      records.remove(PLAN_USAGE, id);
      records.put(LIMITS_OVER, id, { at: now() });
      tell();
    },
  };
}
