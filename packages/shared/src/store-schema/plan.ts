import { z } from "zod";

/** What the Runtime's tool says about the store: its folder, and what must happen before it can be used. */
export const StorePlanSchema = z.object({
  root: z.string().min(1),
  action: z.enum(["initialize", "confirm_reset", "confirm_recover", "resume", "ready"]),
  /** For "confirm_recover": the store is there, but cannot be read. */
  damaged: z.boolean().optional(),
});
export type StorePlan = Readonly<z.infer<typeof StorePlanSchema>>;
