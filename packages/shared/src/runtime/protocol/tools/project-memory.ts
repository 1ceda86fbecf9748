import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { MemoryEditSchema, ProjectMemoryReplySchema } from "../../project-memory";
import { defineTools } from "./define";

export const projectMemoryTools = defineTools({
  /** Changes one note where an edit is given; either way it tells what the memory then says. */
  project_memory_write: {
    input: () =>
      z.object({
        project_id: IdSchema,
        action: z.literal("read").optional(),
        edit: MemoryEditSchema.optional(),
      }),
    output: () => z.object({ result: ProjectMemoryReplySchema }),
  },
});
