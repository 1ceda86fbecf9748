import { z } from "zod";
import { GroupIdSchema } from "../runtime/protocol/ids";
import { IdSchema, OrgSchema } from "./envelope";
import { ReadPlaceSchema } from "./read-mark";

/** A conversation inside a project. Threads came after version 0, so none is lifted from it. */
export const ThreadSchema = z.strictObject({
  version: z.literal(1),
  organization_id: OrgSchema,
  user_id: OrgSchema,
  project_id: IdSchema,
  lead_coworker_id: IdSchema,
  group_id: GroupIdSchema,
  title: z.string().min(1),
  archived: z.boolean(),
  last_read_at: z.int().nonnegative().nullable(),
  last_read_place: ReadPlaceSchema,
});
export type Thread = z.infer<typeof ThreadSchema>;
