import { z } from "zod";

// How much of a person's plan an AI app has used up, as the Runtime tells it page by page.

/** Milliseconds since the epoch. */
const Time = z.number().nullable();

export const HarnessUsageWindowSchema = z.strictObject({
  kind: z.enum(["five_hour", "weekly", "unlabelled"]),
  /** The one model that it limits; null for the whole app. */
  model: z.string().nullable(),
  used_percent: z.number().min(0).max(100).nullable(),
  resets_at: Time,
  /** The window has begun anew since, so the value is old. */
  reset_elapsed: z.boolean(),
  /** The app told it, or the Runtime saw it refuse work. */
  source: z.enum(["reported", "observed"]),
  observed_at: Time,
});
export type HarnessUsageWindow = z.infer<typeof HarnessUsageWindowSchema>;

export const HarnessUsageStatusSchema = z.strictObject({
  coverage: z.enum(["complete", "partial", "unavailable"]),
  freshness: z.enum(["fresh", "stale", "none"]),
  reported_at: Time,
  retry_pending: z.boolean(),
  unavailable: z
    .enum(["disabled", "unsupported", "not_installed", "signed_out", "not_reported", "pending"])
    .nullable(),
});
export type HarnessUsageStatus = z.infer<typeof HarnessUsageStatusSchema>;

/** What `app_harness_usage` answers. */
export const HarnessUsagePageSchema = z.strictObject({
  /** "snapshot_changed": the pages read so far belong to an older reading; begin anew. */
  outcome: z.enum(["page", "snapshot_changed"]),
  harness: z.string(),
  adapter: z.string(),
  status: HarnessUsageStatusSchema,
  windows: z.array(HarnessUsageWindowSchema).max(100).optional(),
  total_windows: z.int().min(0).optional(),
  /** null after the last page. */
  next_cursor: z.string().max(256).nullable().optional(),
});
export type HarnessUsagePage = z.infer<typeof HarnessUsagePageSchema>;
