import { z } from "zod";
import { utf8Length } from "../../values/utf8";
import { ContinuationProgressSchema } from "./events";
import { RoutingCandidatesSchema } from "./harness";
import { SessionIdSchema } from "./ids";

const BytesSchema = z.int().min(0).nullable();

/** Why a continuation failed. */
export const ContinuationFailureSchema = z.strictObject({
  code: z.string(),
  details: z
    .object({
      harness: z.string().optional(),
      reason: z.string().optional(),
      candidates: RoutingCandidatesSchema.shape.candidates.optional(),
    })
    .nullish(),
  reason: z.enum([
    "preparation_incomplete",
    "capacity_unavailable",
    "protected_context_too_large",
    "snapshot_too_large",
    "workspace_changed",
    "unreadable_file",
    "compaction_invalid",
    "raw_response_too_large",
    "compaction_timeout",
    "startup_timeout",
    "uncertain_delivery",
    "source_busy",
    "guard_refused",
    "limit_setup_failed",
    "daemon_restarted",
    "context_limit_rejected",
    "harness_failed",
  ]),
  phase: ContinuationProgressSchema.shape.phase,
  retryable: z.boolean(),
  section: z.string().nullable(),
  required_bytes: BytesSchema,
  limit_bytes: BytesSchema,
  uncertain_send: z.boolean(),
});
export type ContinuationFailure = z.infer<typeof ContinuationFailureSchema>;

const MAX_HANDOFF_BYTES = 65_536;

/** `continue_session`: how far the move of a session's work to a new one has come. */
export const ContinuationStatusSchema = ContinuationProgressSchema.extend({
  /** The session whose work moves. */
  session_id: SessionIdSchema,
  /** The sessions that sum up the work and that carry it on. */
  phase_session_ids: z
    .strictObject({ compact: SessionIdSchema, target: SessionIdSchema })
    .refine(({ compact, target }) => compact !== target),
  reason: z.enum(["manual", "quota"]),
  /** The summary given to the new session. */
  handoff: z
    .string()
    .refine((text) => utf8Length(text) <= MAX_HANDOFF_BYTES)
    .nullable(),
  failure: ContinuationFailureSchema.nullable(),
  retry_outcome: z.enum(["started", "settling", "bound"]).optional(),
});
export type ContinuationStatus = z.infer<typeof ContinuationStatusSchema>;

/** A continuation as the history of a chat tells it. */
export const ContinuationSummarySchema = ContinuationStatusSchema.omit({
  handoff: true,
  phase_session_ids: true,
  retry_outcome: true,
}).extend({
  kind: z.literal("continuation"),
  /** The chat had to move, since the person had removed its AI app. */
  app_removed: z.literal(true).optional(),
  /** The chat has moved on to the new session. */
  target_committed: z.boolean(),
});
export type ContinuationSummary = z.infer<typeof ContinuationSummarySchema>;
