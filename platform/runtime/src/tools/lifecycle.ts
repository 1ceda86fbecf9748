import { lifecycleTools } from "@mivo/shared/runtime/protocol/tools/lifecycle";
import { changeLifecycle } from "../lifecycle/lifecycle";
import { serveTools } from "./tool";

export const lifecycleHandlers = serveTools(lifecycleTools, {
  app_lifecycle: {
    description: "Archive, bring back or remove a chat, a project, a trained task or a coworker",
    run: (request, { context }) => changeLifecycle(context, request),
  },
});
