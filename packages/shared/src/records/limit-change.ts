import { z } from "zod";
import { SessionIdSchema } from "../runtime/protocol/ids";
import { allDistinct } from "../values/distinct";
import type { Chat } from "./chat";
import { IdSchema, MAX_RECORD_BYTES, TrimmedTextSchema } from "./envelope";
import { LimitModeSchema } from "./hard-limit";

/** One proposed change of the limits. */
export const LimitChangeSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("add"), text: TrimmedTextSchema, mode: LimitModeSchema }),
  z.strictObject({
    kind: z.literal("edit"),
    id: IdSchema,
    text: TrimmedTextSchema,
    mode: LimitModeSchema.optional(),
  }),
  z.strictObject({ kind: z.literal("remove"), id: IdSchema }),
  z.strictObject({ kind: z.literal("mode-change"), id: IdSchema, mode: LimitModeSchema }),
]);
export type LimitChange = z.infer<typeof LimitChangeSchema>;

/** The smallest change with the comma after it. */
const MIN_CHANGE_BYTES = '{"kind":"remove","id":"a"},'.length;

/** More changes than this cannot fit into a record. */
export const MAX_LIMIT_PROPOSAL_CHANGES = Math.floor(MAX_RECORD_BYTES / MIN_CHANGE_BYTES);

function changesEachLimitOnce(changes: readonly LimitChange[]): boolean {
  return allDistinct(changes.flatMap((change) => (change.kind === "add" ? [] : [change.id])));
}

/** Changes that a coworker proposes and the person saves or declines as a whole. */
export const LimitProposalSchema = z.strictObject({
  scope: z.enum(["coworker", "project"]),
  changes: z.array(LimitChangeSchema).min(1).max(MAX_LIMIT_PROPOSAL_CHANGES).refine(changesEachLimitOnce),
});
export type LimitProposal = z.infer<typeof LimitProposalSchema>;

/** What the person was looking at when they asked for a change. Also read from the page's address. */
export const ChangeContextSchema = z.object({
  projectId: IdSchema.optional(),
  limitId: IdSchema.optional(),
  limit: TrimmedTextSchema.optional(),
  /** The action that was refused. */
  action: TrimmedTextSchema.optional(),
  chatId: IdSchema.optional(),
  chat: TrimmedTextSchema.optional(),
  task: TrimmedTextSchema.optional(),
  skill: IdSchema.optional(),
  folder: IdSchema.optional(),
});
export type ChangeContext = z.infer<typeof ChangeContextSchema>;

/** The limits text of a chat: what its session was told, what holds now, and what is on its way. */
export const LimitContextSchema = z.strictObject({
  delivered: z.string().nullable(),
  current: z.string(),
  /** A signature of the limits from which `current` was built. */
  source: z.string().optional(),
  submission: z
    .strictObject({
      key: z.uuid(),
      session_id: SessionIdSchema,
      text: z.string(),
      changed: z.boolean().default(true),
      after_seq: z.int().nonnegative(),
    })
    .nullable(),
});

/** A refusal, shown in a chat, from which the person switched the limit to ask first. */
export const LimitModeNoteSchema = z.object({
  /** The event of the refusal. */
  seq: z.int().nonnegative(),
  limit_id: IdSchema,
  text: z.string().min(1),
});

/** How many keys of messages that resumed work after a usage limit a chat keeps. */
export const LIMIT_RESUME_KEYS = 20;

type ProposalChat = Partial<
  Pick<
    Chat,
    | "archived"
    | "training"
    | "change_context"
    | "project_id"
    | "first_message_app_owned"
    | "started_by_message_id"
    | "scheduled_for"
  >
>;

/** Whether the chat may carry a proposal for its coworker's limits, or for its project's. */
export function canHoldLimitProposal(chat: ProposalChat | undefined, scope: LimitProposal["scope"]): boolean {
  if (!chat || chat.archived) return false;
  if (chat.training === "change" && chat.change_context) {
    if (scope !== "project") return true;
    return chat.project_id != null && chat.project_id === chat.change_context.projectId;
  }
  // The first chat that the application itself opens with a coworker may set that coworker's limits.
  return (
    scope !== "project" &&
    chat.first_message_app_owned === true &&
    chat.training == null &&
    chat.project_id === null &&
    chat.started_by_message_id == null &&
    chat.scheduled_for == null
  );
}
