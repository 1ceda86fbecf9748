import { z } from "zod";
import { SetupFailureSchema } from "../../connectors/setup";
import { JsonValueSchema } from "../../values/json";
import { SessionModeSchema, SessionStateSchema } from "./enums";
import { MessageKindSchema } from "./events";
import { RoutingReasonSchema } from "./harness";
import { GroupIdSchema, MessageIdSchema, SessionIdSchema } from "./ids";

// What the Runtime tells of sessions, beside their status and their events.

/** Milliseconds since the epoch. */
const TimeSchema = z.int().min(0);
const CountSchema = z.int().min(0);

/** How a session's working folder is kept apart from the person's own. */
export const IsolationSchema = z.enum(["worktree", "shared", "copy", "none"]);
export type Isolation = z.infer<typeof IsolationSchema>;

export const SessionKindSchema = z.enum(["spawned", "attached", "interactive"]);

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
