import { StatusOutputSchema } from "@mivo/shared/runtime/protocol/status";
import { z } from "zod";

const CountSchema = z.int().min(0);

/** A record of any collection; a removed one has the value null. */
const RecordRowSchema = z.object({
  collection: z.string(),
  id: z.string(),
  version: z.int().positive(),
  value: z.unknown(),
  created_at: CountSchema.optional(),
});

/** `sync` */
export const SyncPageSchema = z.object({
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
});
export type SyncPage = z.infer<typeof SyncPageSchema>;

const MAX_DATE_MS = 8_640_000_000_000_000;

/** What the page's host kept of the last time. */
export const LocalCopySnapshotSchema = z.object({
  store_id: z.uuid().nullable(),
  cursor: CountSchema.nullable(),
  synced_at: CountSchema.max(MAX_DATE_MS).optional(),
  records: z.array(RecordRowSchema),
  sessions: z.array(StatusOutputSchema),
});
export type LocalCopySnapshot = z.infer<typeof LocalCopySnapshotSchema>;
