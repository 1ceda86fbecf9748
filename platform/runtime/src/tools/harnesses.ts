import { harnessTools } from "@mivo/shared/runtime/protocol/tools/harnesses";
import { serveTools } from "./tool";

export const harnessHandlers = serveTools(harnessTools, {
  list_harnesses: {
    description: "The AI apps of this computer and whether they can take work",
    async run({ harness, refresh, app_membership, app_scope }, { context }) {
      const found = await context.harnesses.list({ harness, refresh: refresh === true });
      const harnesses =
        app_membership && app_scope !== undefined
          ? found.map((one) => context.membership.describe(app_scope, one))
          : found;
      return { harnesses, app_api: context.appApi };
    },
  },
  list_supported_models: {
    description: "The models that an AI app offers",
    run: ({ harness }, { context }) => context.harnesses.models(harness),
  },
  model_picks_get: {
    description: "The models of an AI app that are switched off",
    run: ({ harness }, { context }) => context.harnesses.picks(harness),
  },
  model_picks_set: {
    description: "Switch models of an AI app off",
    run: (picks, { context }) => context.harnesses.setPicks(picks),
  },
});
