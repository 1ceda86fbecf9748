import { ModelPicksSchema } from "@mivo/shared/engines/contract";
import { SessionIdSchema } from "@mivo/shared/runtime/protocol/ids";
import { z } from "zod";
import { AppScopeSchema } from "../sessions/requests";
import { defineTool } from "./tool";

const HarnessSchema = z.object({ harness: z.string().min(1) });

export const listHarnesses = defineTool({
  name: "list_harnesses",
  description: "The AI apps of this computer and whether they can take work",
  audience: "app",
  input: HarnessSchema.partial().extend({
    refresh: z.boolean().optional(),
    refresh_capabilities: z.boolean().optional(),
    copilot_policy: z.boolean().optional(),
    app_membership: z.boolean().optional(),
    app_scope: AppScopeSchema.optional(),
  }),
  run: async ({ harness, refresh }, { context }) => ({
    harnesses: await context.harnesses.list({ harness, refresh: refresh === true }),
    app_api: context.appApi,
  }),
});

export const listSupportedModels = defineTool({
  name: "list_supported_models",
  description: "The models that an AI app offers",
  audience: "app",
  input: HarnessSchema.extend({ session_id: SessionIdSchema.optional() }),
  run: ({ harness }, { context }) => context.harnesses.models(harness),
});

export const modelPicksGet = defineTool({
  name: "model_picks_get",
  description: "The models of an AI app that are switched off",
  audience: "app",
  input: HarnessSchema,
  run: ({ harness }, { context }) => context.harnesses.picks(harness),
});

export const modelPicksSet = defineTool({
  name: "model_picks_set",
  description: "Switch models of an AI app off",
  audience: "app",
  input: ModelPicksSchema,
  run: (picks, { context }) => context.harnesses.setPicks(picks),
});
