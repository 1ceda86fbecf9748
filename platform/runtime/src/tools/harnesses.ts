import { harnessTools } from "@mivo/shared/runtime/protocol/tools/harnesses";
import { serveTools } from "./tool";

export const harnessHandlers = serveTools(harnessTools, {
  list_harnesses: {
    description: "The AI apps of this computer and whether they can take work",
    async run({ harness, refresh, refresh_capabilities: anew = false, ...scoped }, { context }) {
      const { app_membership, app_scope } = scoped;
      const found = await context.harnesses.list({ harness, refresh: refresh === true, anew });
      const harnesses =
        app_membership && app_scope !== undefined
          ? found.map((one) => context.membership.describe(app_scope, one))
          : found;
      const lacks_fence = await context.lacksFence();
      return { harnesses, app_api: context.appApi, ...(lacks_fence && { lacks_fence }) };
    },
  },
  list_supported_models: {
    description: "The models that an AI app offers",
    async run({ harness, session_id }, { context }) {
      if (session_id === undefined) return context.harnesses.models(harness);
      const models = await context.sessions.models(session_id);
      // It may have gone to another AI app meanwhile.
      return models.harness === harness ? models : context.harnesses.models(harness);
    },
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
