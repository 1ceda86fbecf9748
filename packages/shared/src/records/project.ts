import { z } from "zod";
import { GroupIdSchema } from "../runtime/protocol/ids";
import { IdSchema, recordSchema } from "./envelope";

/** A folder on the computer with the coworker who leads the work in it. */
export const ProjectSchema = recordSchema(
  {
    name: z.string().min(1),
    folder: z.string().min(1),
    lead_coworker_id: IdSchema.optional(),
    /** The lead took over by itself when the one before was deleted. */
    lead_promoted: z.boolean().optional(),
    group_id: GroupIdSchema.nullable(),
    archived: z.boolean().optional(),
    /** The person declined the coworkers that came with the folder. */
    reuse_offer_dismissed: z.boolean().optional(),
  },
  ["share_setup"],
);
export type Project = z.infer<typeof ProjectSchema>;
