import { z } from "zod";
import { ContinuationRequestIdSchema, ContinuationStartSchema } from "../runtime/protocol/continuation-start";
import { StoredSessionModeSchema } from "../runtime/protocol/enums";
import { MessageIdSchema, SESSION_TITLE_MAX, SessionIdSchema } from "../runtime/protocol/ids";
import { allDistinct } from "../values/distinct";
import { UploadedReferenceSchema } from "./attachment";
import { ABSOLUTE_PATH, IdSchema, recordSchema } from "./envelope";
import { LimitModeSchema } from "./hard-limit";
import {
  ChangeContextSchema,
  LIMIT_RESUME_KEYS,
  LimitContextSchema,
  LimitModeNoteSchema,
  LimitProposalSchema,
} from "./limit-change";
import { OnboardingProposalsSchema, ProposalEntriesSchema } from "./onboarding-proposals";
import { ReadPlaceSchema } from "./read-mark";

/** The permission mode of a chat's sessions, as stored. */
export const ModeChoiceSchema = StoredSessionModeSchema;

const TimeSchema = z.int().nonnegative();
const SeqSchema = z.int().nonnegative();

/** The sessions that carried the chat one after the other, and a move to the next one under way. */
export const ChatBindingSchema = z.strictObject({
  active_session_id: SessionIdSchema,
  /** The first is the chat's own id. */
  session_ids: z.array(SessionIdSchema).min(1).refine(allDistinct),
  pending_continuation: z
    .strictObject({
      session_id: SessionIdSchema,
      request_id: ContinuationRequestIdSchema,
      start: ContinuationStartSchema,
      /** The proposal card whose project the chat moves into. */
      move_card_key: z.string().optional(),
    })
    .nullable(),
});
type ChatBinding = z.infer<typeof ChatBindingSchema>;

/** The last session is the active one, and only that one is being continued, by the request kept for it. */
export function validChatBinding(chat: ChatBinding): boolean {
  const { active_session_id: active, pending_continuation: pending } = chat;
  if (chat.session_ids.at(-1) !== active) return false;
  return (
    pending === null ||
    (pending.session_id === active &&
      pending.start.session_id === active &&
      pending.request_id === pending.start.request_id)
  );
}

/** What earlier versions stored of a chat's own file history. */
const APP_GIT_MEMBERS = ["commit_turns", "rewind", "segment_rewinds", "save", "own_paths_passed"] as const;

/** After which event of which session a marker stands. */
const position = { session_id: SessionIdSchema, after_seq: SeqSchema };

/** A marker between the turns of a chat. */
export const HistoryEventSchema = z.discriminatedUnion("kind", [
  z.strictObject({
    ...position,
    kind: z.literal("model_changed"),
    model: z.string().min(1),
    turn: z.int().nonnegative(),
  }),
  z.strictObject({ ...position, kind: z.literal("pickup") }),
  z.strictObject({ ...position, kind: z.literal("browser") }),
  z.strictObject({ ...position, kind: z.literal("learned"), count: z.int().nonnegative() }),
  z.strictObject({ ...position, kind: z.literal("improved_task"), task: z.string().min(1) }),
]);
export type HistoryEvent = z.infer<typeof HistoryEventSchema>;

/** What a chat holds of the changes that its coworker proposes. Lists of a limit proposal go by its changes. */
export const chatProposalFields = {
  change_context: ChangeContextSchema.optional(),
  limit_proposal: LimitProposalSchema.nullish(),
  onboarding_proposals: OnboardingProposalsSchema.optional(),
  onboarding_apply: ProposalEntriesSchema.optional(),
  /** Keys of cards: a session's id, a colon and the turn. The same key names the moves below. */
  onboarding_dismissed: z.array(z.string()).optional(),
  onboarding_move_dismissed: z.array(z.string()).optional(),
  /** Moves of the chat into a project that one of its cards made. */
  onboarding_moves: z
    .record(
      z.string(),
      z.strictObject({
        card_key: z.string(),
        source_session_id: z.string(),
        project_id: z.string(),
        folder: z.string(),
        request_id: z.string(),
        thread_id: z.string(),
      }),
    )
    .optional(),
  /** The ids for added limits, so that a second save makes no second limit. */
  limit_proposal_keys: z.array(z.string().min(1)).optional(),
  /** Each limit as it stood when the change was proposed. */
  limit_proposal_before: z
    .array(z.object({ text: z.string(), mode: LimitModeSchema.optional() }).nullable())
    .optional(),
  limit_change_saved: z.boolean().optional(),
};

const chatFields = {
  kind: z.literal("brainstorm").optional(),
  mode: ModeChoiceSchema.optional(),
  /** Set with the mode "yolo" when the person chose it. */
  yolo_confirmed: z.literal(true).optional(),
  ...ChatBindingSchema.shape,
  limit_context: LimitContextSchema.optional(),
  last_read_at: TimeSchema.optional(),
  last_read_place: ReadPlaceSchema,
  project_id: IdSchema.nullable(),
  /** Where a chat outside any project works. */
  folder: z.string().regex(ABSOLUTE_PATH).optional(),
  thread_id: IdSchema.nullable().default(null),
  coworker_id: IdSchema,
  /** What the coworker was called, once they have been removed. */
  coworker_name: z.string().min(1).optional(),
  title: z
    .string()
    .min(1)
    .overwrite((title) => title.slice(0, SESSION_TITLE_MAX)),
  /** The title that the session gave itself. */
  generated_title: z.string().min(1).max(SESSION_TITLE_MAX).optional(),
  title_renamed: z.literal(true).optional(),
  archived: z.boolean(),
  pinned_at: TimeSchema.optional(),
  /** The message of the coworker who started this chat for a teammate. */
  started_by_message_id: MessageIdSchema.nullable().default(null),
  learned_through_turn: z.int().nonnegative().default(0),
  /** Goes on by itself after a usage limit, whatever the settings say. */
  continue_after_limits: z.literal(true).optional(),
  /** Messages that the application sent to go on after a usage limit. */
  limit_resume_keys: z.array(z.uuid()).max(LIMIT_RESUME_KEYS).optional(),
  trained_task_id: IdSchema.nullable().default(null),
  /** The slot of the schedule that this chat runs. */
  scheduled_for: z.string().min(1).nullable().default(null),
  ran_late: z.boolean().default(false),
  result_seen: z.boolean().default(false),
  pending_first_message: z.string().min(1).nullable().default(null),
  /** That of the first message, also once its AI app has it. */
  pending_first_message_key: z.uuid().optional(),
  pending_first_attachments: z.array(UploadedReferenceSchema).optional(),
  /** Why the first message has not been delivered. */
  first_delivery_state: z
    .enum(["limits", "claude_update_required", "failed", "uncertain", "quota"])
    .optional(),
  /** When the used-up quota resets. */
  first_delivery_resets_at: z.int().positive().optional(),
  first_delivery_handoff: z.literal(true).optional(),
  first_delivery_accepted_at: TimeSchema.optional(),
  first_message: z.string().min(1).nullable().default(null),
  /** The application wrote the first message, not the person. */
  first_message_app_owned: z.literal(true).optional(),
  training: z.enum(["interview", "teach", "change"]).nullable().default(null),
  ...chatProposalFields,
  limit_mode_notes: z.array(LimitModeNoteSchema).optional(),
  history_events: z.array(HistoryEventSchema).default([]),
  /** Trained tasks saved from this chat. */
  saved_tasks: z
    .array(z.strictObject({ task_id: IdSchema, ...position, after_turn: z.int().nonnegative().optional() }))
    .default([]),
};

/** A chat as stored by this version or an earlier one. */
export const ChatSchema = recordSchema(chatFields, APP_GIT_MEMBERS).superRefine((chat, context) => {
  if (!validChatBinding(chat)) {
    context.addIssue({ code: "custom", message: "The sessions do not fit together" });
  } else if (chat.thread_id !== null && chat.project_id === null) {
    context.addIssue({ code: "custom", path: ["thread_id"], message: "Only a project has threads" });
  } else if ((chat.folder === undefined) !== (chat.project_id !== null)) {
    context.addIssue({
      code: "custom",
      path: ["folder"],
      message: "A chat works in its project's folder or names its own",
    });
  }
});
export type Chat = z.infer<typeof ChatSchema>;
/** What a chat is made of; the rest are defaults. */
export type NewChat = z.input<(typeof ChatSchema)["out"]>;

/** A chat in which a coworker learns a task from the person; it can only be read afterwards. */
export const isTrainingChat = ({ training }: Pick<Chat, "training">): boolean =>
  training === "interview" || training === "teach";
