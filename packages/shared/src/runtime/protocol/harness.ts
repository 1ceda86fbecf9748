import { z } from "zod";
import { EngineLaunchSchema } from "../../engines/contract";
import { CapabilitySchema } from "./enums";
import { EffortLevelSchema } from "./model-options";

// The AI apps as the Runtime sees them: whether work may go to one, how much of its use is left, and its models.

const PercentSchema = z.number().min(0).max(100);
const TokensSchema = z.int().min(1);

/** Why the Runtime did or did not give work to an AI app. */
export const RoutingReasonSchema = z.enum([
  "eligible",
  "disabled",
  "not_installed",
  "unhealthy",
  "unsupported",
  "not_logged_in",
  "not_selected",
  "rate_limited",
  "missing_capability",
  "yolo_not_allowed",
  "explicit",
]);
export type RoutingReason = z.infer<typeof RoutingReasonSchema>;

export const CandidateReasonSchema = z.enum([
  ...RoutingReasonSchema.options,
  "auto_not_supported",
  "browser_not_supported",
]);

export const QuotaWindowSchema = z.strictObject({
  used_percent: PercentSchema,
  resets_at: z.number().nullable(),
});
export type QuotaWindow = z.infer<typeof QuotaWindowSchema>;

/** How much of its usage windows an AI app has used up. */
export const QuotaSchema = z.strictObject({
  five_hour: QuotaWindowSchema.nullable(),
  weekly: QuotaWindowSchema.nullable(),
  /** By the model's name. */
  models: z.record(z.string(), QuotaWindowSchema).optional(),
  unknown: QuotaWindowSchema.nullish(),
  stale: z.literal(true).optional(),
});
export type Quota = z.infer<typeof QuotaSchema>;

export const QuotaRankSchema = z.object({
  score: z.number().min(0),
  used_percent: PercentSchema,
  resets_at: z.number().nullable(),
});

export const RoutingCandidateSchema = z.object({
  id: z.string(),
  eligible: z.boolean(),
  reason: CandidateReasonSchema,
  quota: QuotaRankSchema.optional(),
});
export type RoutingCandidate = z.infer<typeof RoutingCandidateSchema>;

/** Also the details of a `no_harness_available` refusal. */
export const RoutingCandidatesSchema = z.object({ candidates: z.array(RoutingCandidateSchema) });

export const RoutingSchema = RoutingCandidatesSchema.extend({
  harness: z.string(),
  reason: CandidateReasonSchema,
});

/** How an AI app takes a message while a turn is running. */
export const SteeringSchema = z.enum(["native", "interrupt_resume", "turn_end"]);
export type Steering = z.infer<typeof SteeringSchema>;

/** One AI app as the Runtime sees it. */
export const HarnessSchema = z.strictObject({
  ...EngineLaunchSchema.shape,
  id: z.string(),
  adapter: z.string(),
  enabled: z.boolean(),
  installed: z.boolean().nullable(),
  added: z.boolean().optional(),
  probe_timed_out: z.boolean().optional(),
  install_diagnostic: z.string().max(4096).optional(),
  version: z.string().nullable(),
  logged_in: z.boolean().nullable(),
  capabilities: z.array(CapabilitySchema).readonly(),
  health: z.enum(["healthy", "unhealthy", "unknown", "unsupported"]),
  copilot_mcp_blocked: z.literal(true).optional(),
  models_off: z.literal(true).optional(),
  prerequisite: z.literal("linux_group_nobody").optional(),
  quota: QuotaSchema.nullable(),
  routing_reason: RoutingReasonSchema,
  steering: SteeringSchema.optional(),
  supports_browser: z.boolean().optional(),
  stale: z.literal(true).optional(),
});
export type Harness = z.infer<typeof HarnessSchema>;

const FenceLackSchema = z.enum(["missing", "refused"]);
export type FenceLack = z.infer<typeof FenceLackSchema>;

/** `list_harnesses` */
export const ListHarnessesOutputSchema = z.object({
  harnesses: z.array(HarnessSchema),
  /** The Runtime's app API level. */
  app_api: z.int().min(1).optional(),
  /** Why this computer cannot keep whole folders from programs: what it takes is missing, or the system refuses it. */
  lacks_fence: FenceLackSchema.optional(),
});

/** How strong a model is. */
export const ModelTierSchema = z.enum(["low", "mid", "high", "frontier"]);

/** One model of an AI app. */
export const ModelInfoSchema = z
  .object({
    supported_effort_levels: z.array(EffortLevelSchema).optional(),
    supported_context_sizes: z.array(TokensSchema).optional(),
    default_effort_level: EffortLevelSchema.optional(),
    default_context_size: TokensSchema.optional(),
    supports_fast: z.literal(true).optional(),
    variant: z
      .object({
        effort: z.string().optional(),
        context: z.string().optional(),
        fast: z.boolean().optional(),
        thinking: z.boolean().optional(),
      })
      .optional(),
    id: z.string().min(1),
    resolvedModel: z.string().min(1).optional(),
    name: z.string(),
    friendly_name: z.string().optional(),
    metadata_capabilities: z
      .object({
        reasoning: z.boolean(),
        tool_call: z.boolean(),
        attachment: z.boolean(),
        input_modalities: z.array(z.string()),
        output_modalities: z.array(z.string()),
      })
      .optional(),
    context_tokens: TokensSchema.optional(),
    output_tokens: TokensSchema.optional(),
    price: z.object({ input: z.number().min(0), output: z.number().min(0) }).optional(),
    eci: z.object({ score: z.number(), lower: z.number(), upper: z.number() }).optional(),
    capabilities: z.array(CapabilitySchema).readonly().optional(),
    /** A tier that this version does not know leaves the model without one. */
    tier: ModelTierSchema.optional().catch(undefined),
  })
  .readonly();
export type ModelInfo = z.infer<typeof ModelInfoSchema>;

/** `list_supported_models` */
export const ModelsOutputSchema = z.object({
  harness: z.string(),
  adapter: z.string(),
  capabilities: z.array(CapabilitySchema).readonly(),
  models: z.array(ModelInfoSchema).readonly(),
  default_model: z.string().nullable(),
  model_switch: z.boolean().optional(),
});
export type ModelsOutput = z.infer<typeof ModelsOutputSchema>;
