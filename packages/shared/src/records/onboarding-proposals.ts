import { z } from "zod";
import { IdSchema, TrimmedTextSchema } from "./envelope";
import { LimitModeSchema } from "./hard-limit";

const ExistingReferenceSchema = z.strictObject({ id: IdSchema });
const ProposedReferenceSchema = z.strictObject({ proposal_id: IdSchema });

/** A record that exists, or one that another proposal of the same card would make. */
const ReferenceSchema = z.union([ExistingReferenceSchema, ProposedReferenceSchema]);
export type Reference = z.infer<typeof ReferenceSchema>;

export const ProjectProposalInputSchema = z.strictObject({
  name: TrimmedTextSchema,
  suggested_folder: TrimmedTextSchema.optional(),
});

export const TeammateProposalInputSchema = z.strictObject({
  name: TrimmedTextSchema,
  instructions: TrimmedTextSchema,
  limits: z.array(z.strictObject({ text: TrimmedTextSchema, mode: LimitModeSchema })).optional(),
});

const teammateChangeFields = {
  coworker_id: IdSchema,
  name: TrimmedTextSchema.optional(),
  instructions: TrimmedTextSchema.optional(),
};

export const TeammateChangeProposalInputSchema = z
  .strictObject(teammateChangeFields)
  .refine(({ name, instructions }) => name !== undefined || instructions !== undefined);

export const TaskProposalInputSchema = z.strictObject({
  name: TrimmedTextSchema,
  instructions: TrimmedTextSchema,
  /** Who gets the task. */
  teammate: ReferenceSchema,
  /** The project it belongs to, or the teammate's own folder. */
  target: z.union([
    ExistingReferenceSchema,
    ProposedReferenceSchema,
    z.strictObject({ coworker_folder: z.literal(true) }),
  ]),
});

/** One thing that a coworker proposes to set up, as the chat stores it. */
export const OnboardingProposalSchema = z.discriminatedUnion("kind", [
  ProjectProposalInputSchema.extend({ kind: z.literal("project"), proposal_id: IdSchema }),
  TeammateProposalInputSchema.extend({ kind: z.literal("teammate"), proposal_id: IdSchema }),
  z.strictObject({
    kind: z.literal("teammate_change"),
    proposal_id: IdSchema,
    ...teammateChangeFields,
  }),
  TaskProposalInputSchema.extend({ kind: z.literal("task"), proposal_id: IdSchema }),
]);
export type OnboardingProposal = z.infer<typeof OnboardingProposalSchema>;

/** The cards of a chat: each holds the proposals of one reply. */
export const OnboardingProposalsSchema = z.array(
  z.strictObject({
    session_id: IdSchema,
    turn: z.int().nonnegative(),
    proposals: z.array(OnboardingProposalSchema),
  }),
);
export type OnboardingProposals = z.infer<typeof OnboardingProposalsSchema>;

const AnythingSchema = z.record(z.string(), z.unknown());

/** The message that hands a task over, or that reports a result into the chat. */
const delivery = { key: z.uuid(), text: z.string(), accepted: z.boolean() };

/** The start of a session for the hand-over, and how often it was tried. */
const spawning = { spawn: AnythingSchema.optional(), attempt: z.int().nonnegative().optional() };

const HandoverSchema = z.strictObject({
  key: z.uuid(),
  /** The chat in which the teammate got the task. */
  chat_id: z.string().optional(),
  initial_tasks: z.array(z.string().min(1)).optional(),
  delivery: z.strictObject({ ...delivery, session_id: z.string().min(1).optional() }).optional(),
  members: z
    .record(
      z.string(),
      z.strictObject({
        key: z.uuid(),
        session_id: z.string().min(1).optional(),
        first_task: z.string().min(1).optional(),
        ...spawning,
      }),
    )
    .optional(),
  ...spawning,
});

/** How each approved proposal went, by its id. The Runtime writes these; one without an entry is reserved. */
export const ProposalEntriesSchema = z.record(
  z.string(),
  z.strictObject({
    /** The record that the proposal made or changed. */
    id: IdSchema,
    status: z.enum(["reserved", "applied", "failed", "cancelled", "skipped", "removed"]),
    /** The folder that the person chose for a project. */
    folder: z.string().optional(),
    dependency: z.string().optional(),
    outcome: z.strictObject({ ...delivery, session_id: z.string().optional() }).optional(),
    handover: HandoverSchema.optional(),
  }),
);
export type ProposalEntries = z.infer<typeof ProposalEntriesSchema>;
