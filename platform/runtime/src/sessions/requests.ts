import { HistoryContentSchema } from "@mivo/shared/runtime/calling/history-provenance";
import { SessionModeSchema } from "@mivo/shared/runtime/protocol/enums";
import type { HeldReason } from "@mivo/shared/runtime/protocol/held-send";
import { GroupIdSchema, SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { EffortLevelSchema } from "@mivo/shared/runtime/protocol/model-options";
import { IsolationSchema, SendContextSchema, type Steering } from "@mivo/shared/runtime/protocol/tools";
import { z } from "zod";

// What callers hand over to start a session and to write to it.

/** The longest message, in UTF-16 code units: more than any AI app reads at once. */
export const MAX_MESSAGE_LENGTH = 1_000_000;

const MessageSchema = z.string().max(MAX_MESSAGE_LENGTH, "message too long");
/** Until files can be uploaded, nobody can name one. */
const NoAttachmentsSchema = z.array(z.unknown()).max(0, "there is no such attachment").optional();
const PathListSchema = z.array(z.string().min(1)).max(256);

/** The language of the page that sends, and whether it can show embedded views. */
export const ClientContextSchema = z.object({ locale: z.string(), views: z.boolean() });

/** The signed-in account as its owner scope: a JSON list of organization, user and "local". */
export const AppScopeSchema = z.string().min(1).max(512);

const FirstDeliverySchema = z.object({
  coworker_id: z.string().min(1),
  project_id: z.string().min(1).nullable(),
  thread_id: z.string().min(1).nullable(),
  /** The text of the limits that the instructions were built with. */
  limit_context: z.string().nullish(),
  folder: z.string().min(1).optional(),
  /** Null starts the session without a message. */
  message: MessageSchema.nullable(),
  title: z.string().min(1),
  kind: z.literal("brainstorm").optional(),
  message_key: z.uuid().optional(),
  first_message_app_owned: z.literal(true).optional(),
  trained_task_id: z.string().min(1).optional(),
});
export type FirstDelivery = z.infer<typeof FirstDeliverySchema>;

export const SpawnRequestSchema = z.object({
  cwd: z.string().min(1).max(4096),
  key: z.string().min(1).max(256).optional(),
  /** The chat that `prepare_chat` made a folder for. */
  scratch_chat_id: SessionIdSchema.optional(),
  group_id: GroupIdSchema.optional(),
  harness: z.string().min(1).nullish(),
  model: z.string().min(1).max(256).nullish(),
  /** How strong a model is wanted where none is named; an AI app's default serves every tier. */
  model_tier: z.enum(["low", "mid", "high", "frontier"]).optional(),
  effort_level: EffortLevelSchema.optional(),
  context_size: z.int().min(1).optional(),
  fast: z.boolean().optional(),
  mode: SessionModeSchema.default("auto"),
  isolation: IsolationSchema.default("shared"),
  deliver: z.enum(["push", "pull"]).default("push"),
  writable_dirs: PathListSchema.default([]),
  ask_paths: PathListSchema.default([]),
  skill_dirs: PathListSchema.optional(),
  instructions: MessageSchema.optional(),
  /** A first message without a chat around it. */
  prompt: MessageSchema.min(1).optional(),
  first_delivery: FirstDeliverySchema.optional(),
  attachments: NoAttachmentsSchema,
  draft_submission: z.never("there is no such draft").optional(),
  history_content: HistoryContentSchema.optional(),
  client_context: ClientContextSchema.optional(),
  app_scope: AppScopeSchema.optional(),
});
export type SpawnRequest = z.infer<typeof SpawnRequestSchema>;

export const SendRequestSchema = z.object({
  session_id: SessionIdSchema,
  message: MessageSchema,
  /** A repeated call with the same key is the same message. */
  key: z.uuid().optional(),
  attachments: NoAttachmentsSchema,
  draft_submission: z.never("there is no such draft").optional(),
  mode: SessionModeSchema.optional(),
  context: SendContextSchema.optional(),
  history_content: HistoryContentSchema.optional(),
  client_context: ClientContextSchema.optional(),
  app_scope: AppScopeSchema.optional(),
});
export type SendRequest = z.infer<typeof SendRequestSchema> & {
  /** The message may interrupt the turn under way. */
  readonly steer: boolean;
};

/** What `send` and `steer` answer: nothing when the message was delivered at once, else where it stands. */
export type SendOutcome =
  | Readonly<Record<string, never>>
  | {
      readonly state: "sent" | "held";
      readonly strategy: Steering;
      readonly reason?: HeldReason;
      /** Its place among the messages that wait. */
      readonly queued?: true;
      readonly position?: number;
    };
