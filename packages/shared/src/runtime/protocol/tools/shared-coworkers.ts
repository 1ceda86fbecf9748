import { z } from "zod";
import { IdSchema } from "../../../records/envelope";
import { defineTools, type ToolOutput } from "./define";

const SharedIdSchema = z.string().regex(/^[\w-]+$/);
const project = { project_id: IdSchema };

/** The coworkers that come with a project's folder, for whoever works there. */
export const sharedCoworkerTools = defineTools({
  /** Those that the person has not got yet. */
  shared_coworkers: {
    input: () => z.object(project),
    output: () =>
      z.strictObject({
        coworkers: z.array(z.strictObject({ id: SharedIdSchema, name: z.string().min(1) })),
      }),
    refusalsThatAnswer: ["path_not_found", "forbidden"],
  },
  /** Adds them to the person's coworkers; gives those that are there now. */
  reuse_shared_coworkers: {
    input: () => z.object({ ...project, coworker_ids: z.array(SharedIdSchema).min(1).max(100) }),
    output: () => z.strictObject({ coworker_ids: z.array(z.string().min(1)) }),
    refusalsThatAnswer: ["path_not_found", "forbidden"],
  },
});

export type SharedCoworker = ToolOutput<typeof sharedCoworkerTools.shared_coworkers>["coworkers"][number];
