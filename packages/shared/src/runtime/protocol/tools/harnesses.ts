import { z } from "zod";
import { ModelPicksSchema } from "../../../engines/contract";
import { isExpectedModelRefusal } from "../errors";
import { ListHarnessesOutputSchema, ModelsOutputSchema } from "../harness";
import { SessionIdSchema } from "../ids";
import { defineTools } from "./define";
import { AppScopeSchema } from "./scope";

const named = { harness: z.string().min(1) };

export const harnessTools = defineTools({
  list_harnesses: {
    input: () =>
      z.object({
        harness: named.harness.optional(),
        /** Looks anew for the AI apps. */
        refresh: z.boolean().optional(),
        refresh_capabilities: z.boolean().optional(),
        copilot_policy: z.boolean().optional(),
        app_membership: z.boolean().optional(),
        app_scope: AppScopeSchema.optional(),
      }),
    output: () => ListHarnessesOutputSchema,
    accountScope: "selection",
    reportsTimeout: true,
  },
  list_supported_models: {
    input: () => z.object({ ...named, session_id: SessionIdSchema.optional() }),
    output: () => ModelsOutputSchema,
    accountScope: "selection",
    refusalsThatAnswer: isExpectedModelRefusal,
  },
  model_picks_get: { input: () => z.object(named), output: () => ModelPicksSchema },
  model_picks_set: {
    /** Not strict, as the account may be named too. */
    input: () => z.object(ModelPicksSchema.shape),
    output: () => ModelPicksSchema,
    accountScope: "selection",
  },
});
