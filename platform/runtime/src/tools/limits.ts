import { limitTools } from "@mivo/shared/runtime/protocol/tools/limits";
import { answerRemoval, removeLimit, requestRemoval } from "../limits/removals";
import { proposeLimitChanges } from "../proposals/propose-limits";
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
  request_limit_removal: {
    description:
      "Ask the person to take away a limit of the project that you work in. It holds until they have agreed.",
    audience: "coworker",
    run({ limit }, { context, session }) {
      requestRemoval(context, session === null ? null : context.sessions.placeOf(session), limit);
      return { status: "waits_for_person" };
    },
  },
  propose_limit_changes: {
    description:
      'Proposes changes to your own limits (scope "coworker") or, in a chat about a project, to those of all its coworkers (scope "project"). Name a limit by its id or its text. The mode "enforced" forbids, "ask_first" has the person asked each time. Call it once with all changes: a later proposal takes the place of one that waits. Nothing changes before the person has saved it in the chat.',
    audience: "coworker",
    run(proposal, { context, session }) {
      proposeLimitChanges(context, session === null ? null : context.sessions.placeOf(session), proposal);
      return { status: "waits_for_person" };
    },
  },
});
