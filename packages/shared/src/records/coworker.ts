import { z } from "zod";
import { PublicationIntentSchema, PublishedItemSchema } from "../marketplace/items";
import { GroupIdSchema } from "../runtime/protocol/ids";
import { recordSchema } from "./envelope";

/** What coworkers and trained tasks remember of their publication. */
export const marketplaceFields = {
  marketplace: PublishedItemSchema.optional(),
  /** A publication that was submitted and is not yet settled. */
  marketplace_submission: PublicationIntentSchema.optional(),
};

/** A coworker as stored by this version or an earlier one. */
export const CoworkerSchema = recordSchema(
  {
    ...marketplaceFields,
    name: z.string().min(1),
    instructions: z.string().min(1).optional(),
    /** Texts of limits that a saved proposal removed or replaced. */
    superseded_limit_lines: z.array(z.string().min(1)).optional(),
    auto_assign_projects: z.boolean().optional(),
    /** The AI app that the coworker works with, and the model within it; null for the app's default. */
    engine: z.string().min(1).nullable(),
    model: z.string().min(1).nullable(),
    /** Permission requests that were denied and are since settled. */
    settled_requests: z.array(z.string().min(1)).optional(),
    /** The group of the coworker's chats outside projects. */
    personal_group_id: GroupIdSchema.optional(),
  },
  [
    "browser_access",
    "avatar",
    "role",
    "project_ids",
    "all_projects",
    "training_projects",
    "bundled_approvals",
  ],
);
export type Coworker = z.infer<typeof CoworkerSchema>;
