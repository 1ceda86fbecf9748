import { limitTools } from "@mivo/shared/runtime/protocol/tools/limits";
import { answerRemoval, removeLimit } from "../limits/removals";
import { serveTools } from "./tool";

export const limitHandlers = serveTools(limitTools, {
  apply_limit_policy: {
    description: "Whether the limits of a session's chat are in force for it",
    async run({ session_id }, { context }) {
      const error = await context.sessions.applyLimits(session_id);
      return { status: error === null ? "verified" : "failed", error };
    },
  },
  remove_limit: {
    description: "Take away a limit",
    run: (limit, { context }) => ({ status: removeLimit(context, limit) }),
  },
  answer_limit_removal: {
    description: "Take away a limit that a coworker asked to be taken away, or keep it",
    run(answer, { context }) {
      answerRemoval(context, answer);
      return { ok: true };
    },
  },
});
