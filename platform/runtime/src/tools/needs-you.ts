import { needsYouTools } from "@mivo/shared/runtime/protocol/tools/needs-you";
import { settleTogether } from "../coworkers/settle-together";
import { serveTools } from "./tool";

export const needsYouHandlers = serveTools(needsYouTools, {
  needs_thread_action: {
    description: "Approve several requests of a thread, or dismiss several of its to-dos",
    run: (action, { context }) => settleTogether(context, action),
  },
});
