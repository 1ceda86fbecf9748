import { z } from "zod";
import { SetupFailureSchema } from "../../connectors/setup";
import { EngineLaunchSchema } from "../../engines/contract";
import { JsonValueSchema } from "../../values/json";
import { CapabilitySchema, SessionModeSchema, type SessionState, SessionStateSchema } from "./enums";
import { MessageKindSchema } from "./events";
import { GroupIdSchema, MessageIdSchema, SessionIdSchema } from "./ids";
import { EffortLevelSchema } from "./model-options";

/** Milliseconds since the epoch. */
const TimeSchema = z.int().min(0);
const CountSchema = z.int().min(0);

// Sessions

/** How a session's working folder is kept apart from the person's own. */
export const IsolationSchema = z.enum(["worktree", "shared", "copy", "none"]);
export type Isolation = z.infer<typeof IsolationSchema>;

export const SessionKindSchema = z.enum(["spawned", "attached", "interactive"]);

/** `cancel` */
export const CancelOutputSchema = z.object({ state: z.enum(["failed", "cancelled", "dead", "detached"]) });

/** `resume` */
export const ResumeOutputSchema = z.object({ session_id: SessionIdSchema, state: z.literal("done") });

export const SessionListEntrySchema = z.object({
  session_id: SessionIdSchema,
  group_id: GroupIdSchema,
  parent_session_id: SessionIdSchema.nullable(),
  /** The chat that its coworker learns from in this session. */
  learns_from: SessionIdSchema.nullish(),
  harness: z.string(),
  kind: SessionKindSchema,
  state: SessionStateSchema,
  mode: SessionModeSchema,
  model: z.string().nullable(),
  cwd: z.string(),
  created_at: TimeSchema,
  ended_at: TimeSchema.nullable(),
  first_prompt: z.string().nullish(),
});
export type SessionListEntry = z.infer<typeof SessionListEntrySchema>;

/** `runtime_admin` with the action "sessions" */
export const SessionsOutputSchema = z.object({
  sessions: z.array(SessionListEntrySchema),
  /** The cursor of the next, older page; null after the last one. */
  next_before: SessionIdSchema.nullable(),
});

/** The `context` argument of a send: the language in which the coworker answers. */
export const SendContextSchema = z.strictObject({ reply_locale: z.enum(["en", "nb-NO", "pt-BR"]) });

/** The tool that takes a new message to a session. */
export function sendOrSteer(state: SessionState, steers: boolean): "send" | "steer" {
  return steers && state === "running" ? "steer" : "send";
}

// Routing, quotas and usage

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

/** `spawn` */
export const SpawnOutputSchema = z.object({
  mode: SessionModeSchema,
  session_id: SessionIdSchema,
  harness: z.string(),
  transport: z.string(),
  warnings: z.array(z.string()),
  routing_reason: RoutingReasonSchema,
});
export type SpawnOutput = z.infer<typeof SpawnOutputSchema>;

const PercentSchema = z.number().min(0).max(100);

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

export const SessionUsageShape = {
  turns: CountSchema,
  input_tokens: CountSchema,
  output_tokens: CountSchema,
  cache_read_input_tokens: CountSchema,
  cache_creation_input_tokens: CountSchema,
  cost_usd: z.number().min(0).nullable(),
  context_tokens: CountSchema.nullable(),
  context_window_tokens: CountSchema.nullable(),
};
export const SessionUsageSchema = z.object(SessionUsageShape);
export type SessionUsage = z.infer<typeof SessionUsageSchema>;

/** A connector that the session of a chat could not use. */
export const ConnectorLeftOutSchema = z.object({
  connector_id: z.string(),
  name: z.string(),
  reason: z.enum([
    "missing_key",
    "sign_in_expired",
    "ai_app_refused",
    "could_not_connect",
    "setup_failed",
    "unsupported_by_ai_app",
  ]),
  setup_failure: SetupFailureSchema.optional(),
});
export type ConnectorLeftOut = z.infer<typeof ConnectorLeftOutSchema>;

export const ConnectorReportSchema = z.object({
  chat_id: z.string(),
  left_out: z.array(ConnectorLeftOutSchema),
  added_by_ai_app: z.array(z.string()).optional(),
});
export type ConnectorReport = z.infer<typeof ConnectorReportSchema>;

// AI apps and models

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

/** `list_harnesses` */
export const ListHarnessesOutputSchema = z.object({
  harnesses: z.array(HarnessSchema),
  /** The Runtime's app API level. */
  app_api: z.int().min(1).optional(),
});

const TokensSchema = z.int().min(1);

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
    tier: z.enum(["low", "mid", "high", "frontier"]).optional().catch(undefined),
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

// Messages, folders and projects

/** `read_message` */
export const ReadMessageSchema = z.object({
  message_id: MessageIdSchema,
  group_id: GroupIdSchema,
  seq: z.int().min(1),
  at: TimeSchema,
  from: SessionIdSchema.nullable(),
  from_harness: z.string().nullable(),
  to: z.string(),
  kind: MessageKindSchema,
  subject: z.string(),
  body: JsonValueSchema,
});
export type ReadMessage = z.infer<typeof ReadMessageSchema>;

export const FolderRowSchema = z.object({ name: z.string(), path: z.string(), allowed: z.boolean() });
export type FolderRow = z.infer<typeof FolderRowSchema>;

/** `folders_list` */
export const FoldersListOutputSchema = z.object({
  /** Null for the top level. */
  path: z.string().nullable(),
  folders: z.array(FolderRowSchema).readonly(),
});

/** A folder in which earlier sessions ran, offered as a new project. */
export const ProjectCandidateSchema = z.strictObject({
  path: z.string(),
  harnesses: z.array(z.string().min(1)).readonly(),
  last_used_at: z.iso.datetime({ offset: true }),
  session_count: CountSchema,
});
export type ProjectCandidate = z.infer<typeof ProjectCandidateSchema>;

/** `runtime_admin` with the action "project_candidates" */
export const ProjectCandidatesOutputSchema = z.strictObject({
  candidates: z.array(ProjectCandidateSchema).readonly(),
});

/** `apply_limit_policy`: whether the Runtime could apply the compiled limits of a session. */
export const LimitPolicyResultSchema = z.strictObject({
  status: z.enum(["verified", "failed"]),
  error: z.string().nullable(),
});
