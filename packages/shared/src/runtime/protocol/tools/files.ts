import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { defineTools, type ToolInput } from "./define";

export const fileTools = defineTools({
  file_read: {
    input: () =>
      z.object({
        workspace: z.object({ kind: z.enum(["coworker", "project", "chat"]), id: IdSchema }),
        path: z.string().min(1).max(4096),
        /** Where the page before this one said that the text goes on. */
        agent: z.object({ offset: z.int().positive().optional(), revision: z.string().optional() }),
      }),
    output: () =>
      z.object({
        text: z.string(),
        bytes: z.int().min(0).max(65_536),
        next: z.object({ offset: z.int().positive(), revision: z.string() }).nullable(),
      }),
    refusalsThatAnswer: ["path_not_found"],
  },
});

/** The coworker, project or chat that a file belongs to. */
export type FilePlace = ToolInput<typeof fileTools.file_read>["workspace"];
