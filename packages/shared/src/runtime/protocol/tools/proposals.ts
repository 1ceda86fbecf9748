import { z } from "zod";
import { LOCALES } from "../../../i18n/locales";
import { IdSchema } from "../../../records/envelope";
import { RuntimeErrorCodeSchema } from "../error-codes";
import { defineTools, type ToolAnswer, type ToolInput } from "./define";

/** The proposals that one reply made. */
const group = { chat_id: IdSchema, session_id: IdSchema, turn: z.int().nonnegative() };

/** How far the Runtime is with what the person approved. */
const AppProposalsReplySchema = z.object({
  /**
   * "accepted": it is at work, and `wait` tells what comes next; "paused": the person went back from choosing a
   * folder; "idle": nothing was approved.
   */
  state: z.enum(["idle", "accepted", "done", "needs_folder", "paused", "failed"]),
  /** The project whose folder the person has to choose. */
  pending: z.string().optional(),
  failure: z
    .object({
      code: RuntimeErrorCodeSchema,
      feature: z.enum(["projects", "routines"]).optional(),
      harness: z.string().optional(),
      reason: z.string().optional(),
    })
    .optional(),
});
const reply = () => AppProposalsReplySchema;

export const proposalTools = defineTools({
  /** What the person decides about proposals. */
  app_proposals: {
    approve: {
      input: () =>
        z.object({
          ...group,
          /** What the person saw on the card. */
          proposal_ids: z.array(IdSchema),
          locale: z.enum(LOCALES),
          /** The folders that the person chose for projects; null where they chose none. */
          folders: z.record(z.string(), z.string().min(1).nullable()).optional(),
        }),
      output: reply,
    },
    wait: { input: () => z.object(group), output: reply },
    back: { input: () => z.object(group), output: reply },
    remove: { input: () => z.object({ ...group, proposal_id: IdSchema }), output: reply },
    dismiss: {
      input: () =>
        z.object({
          ...group,
          /** What the person saw on the card; left out: all of it. */
          proposal_ids: z.array(IdSchema).optional(),
        }),
      output: reply,
    },
  },
});

export type ApproveRequest = ToolInput<typeof proposalTools.app_proposals.approve>;
export type DismissRequest = ToolInput<typeof proposalTools.app_proposals.dismiss>;
export type ProposalGroupKey = ToolInput<typeof proposalTools.app_proposals.wait>;
export type AppProposalsReply = ToolAnswer<typeof proposalTools.app_proposals.wait>;
