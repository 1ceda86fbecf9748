import { z } from "zod";
import { IdSchema, OrgSchema, TrimmedTextSchema } from "./envelope";

export const ONE_LINE = /^[^\r\n]*$/;

/** A note for a project's memory that waits for the person's yes. None is lifted from version 0. */
export const MemorySuggestionSchema = z.strictObject({
  version: z.literal(1),
  organization_id: OrgSchema,
  user_id: OrgSchema,
  project_id: IdSchema,
  /** The heading under which the note goes. */
  section: TrimmedTextSchema.regex(ONE_LINE),
  text: z.string().min(1).regex(ONE_LINE),
  /** Who suggested it: never the person, who writes into the memory directly. */
  source: z.string().regex(/^(?!person$)[A-Za-z0-9_-]+$/),
  at: z.iso.datetime({ offset: true }),
});
export type MemorySuggestion = z.infer<typeof MemorySuggestionSchema>;
