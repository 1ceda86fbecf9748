import { z } from "zod";

export const EffortLevelSchema = z.enum(["low", "medium", "high", "max"]);
export type EffortLevel = z.infer<typeof EffortLevelSchema>;

/** The options with which a model runs. */
export const ModelOptionsSchema = z.object({
  effort_level: EffortLevelSchema.optional(),
  /** In tokens. */
  context_size: z.int().min(1).optional(),
  fast: z.boolean().optional(),
});
export type ModelOptions = z.infer<typeof ModelOptionsSchema>;
