/*
 * Checks the shape of a saved copy of records and session statuses, with its sync position.
 */
import { StatusOutputSchema } from "@mivo/shared/runtime/protocol/status";
import { RecordRowSchema } from "@mivo/shared/runtime/protocol/tools/sync";
import { z } from "zod";

const CountSchema = z.int().min(0);

/**
 * The largest time a JavaScript `Date` can hold; a greater `synced_at` would give an invalid date.
 */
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
