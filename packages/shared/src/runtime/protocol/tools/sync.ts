import { z } from "zod";
import { StatusOutputSchema } from "../status";
import { defineTools, type ToolOutput } from "./define";
import { StoredRecordSchema } from "./records";

const CountSchema = z.int().min(0);

/** Given for `after`, it begins a full listing without waiting for a page before. */
export const LISTING_START = "all:0";

/** A record of any collection; a removed one has the value null. */
export const RecordRowSchema = StoredRecordSchema.extend({ collection: z.string() });

export const syncTools = defineTools({
  sync: {
    input: () =>
      z.object({
        /** The cursor of the last complete sync; absent for a first one. */
        since: CountSchema.nullish(),
        limit: z.int().min(1).max(5000).default(5000),
        /** The `next` of the page before. */
        after: z
          .string()
          .regex(/^(?:changes|all):\d+$/)
          .nullish(),
      }),
    output: () =>
      z.object({
        store_id: z.uuid(),
        cursor: CountSchema,
        /** This page begins a full listing. */
        reset: z.boolean(),
        records: z.array(RecordRowSchema),
        sessions: z.array(
          StatusOutputSchema.extend({
            last_seq: CountSchema,
            truncated_through: CountSchema.nullable(),
            ended_at: CountSchema.nullable(),
          }),
        ),
        deleted_sessions: z.array(z.string()),
        /** Where the next page begins. */
        next: z.string().nullable(),
      }),
    begunAnewByCaller: true,
  },
});

export type SyncPage = ToolOutput<typeof syncTools.sync>;
