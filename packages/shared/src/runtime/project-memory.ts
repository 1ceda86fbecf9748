import { z } from "zod";
import { ONE_LINE } from "../records/memory-suggestion";
import { MEMORY_NOTE_SECTION_MAX, MEMORY_NOTE_TEXT_MAX } from "./state-requests";

// What all coworkers of a project know: the file MEMORY.md in its folder. People edit it too, so Mivo changes nothing
// in it but the lines of its own notes, which carry a marker.

/** The longest line of a note, marker included. */
export const MEMORY_LINE_MAX = 4096;

const MemoryNoteSchema = z.strictObject({
  text: z.string().min(1).max(MEMORY_NOTE_TEXT_MAX).regex(ONE_LINE),
  /** "person", or the id of the coworker who wrote it. */
  source: z.string().regex(/^[A-Za-z0-9_-]+$/),
  at: z.iso.datetime({ offset: true }),
});
export type MemoryNote = z.infer<typeof MemoryNoteSchema>;

/** The line of a note in the file. */
export const memoryNoteLine = ({ text, source, at }: MemoryNote): string =>
  `- ${text} <!-- mivo:source=${source} at=${at} -->`;

/** Adds, replaces or removes a note. */
export const MemoryEditSchema = z
  .strictObject({
    section: z.string().trim().min(1).max(MEMORY_NOTE_SECTION_MAX).regex(ONE_LINE),
    note: MemoryNoteSchema.nullable(),
    /** The line of the note that is replaced or removed. */
    previous: z.string().min(1).max(MEMORY_LINE_MAX).optional(),
  })
  .refine(({ note, previous }) => note !== null || previous !== undefined, "There is nothing to change")
  .refine(
    ({ note }) => note === null || memoryNoteLine(note).length <= MEMORY_LINE_MAX,
    "The attributed note line is too long",
  );
export type MemoryEdit = z.infer<typeof MemoryEditSchema>;

/** Where something stands in the text, in UTF-16 units. */
const place = { start: z.int().min(0), end: z.int().min(0) };

export const ProjectMemorySchema = z.object({
  /** The whole file. */
  text: z.string(),
  sections: z.array(
    z.object({
      ...place,
      heading: z.string().trim().min(1).regex(ONE_LINE),
      notes: z.array(
        z.object({
          ...place,
          text: z.string().min(1).regex(ONE_LINE),
          source: MemoryNoteSchema.shape.source,
          at: MemoryNoteSchema.shape.at,
          /** The line as the file holds it. */
          raw: z.string(),
        }),
      ),
    }),
  ),
});
export type ProjectMemory = z.infer<typeof ProjectMemorySchema>;

export const ProjectMemoryReplySchema = z.discriminatedUnion("ok", [
  z.object({ ok: z.literal(true), memory: ProjectMemorySchema }),
  z.object({
    ok: z.literal(false),
    error: z.enum(["refused", "failed", "invalid", "runtime_unreachable", "cwd_missing"]),
  }),
]);
export type ProjectMemoryReply = z.infer<typeof ProjectMemoryReplySchema>;
