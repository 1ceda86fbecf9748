import { teamTools } from "@mivo/shared/runtime/protocol/tools/team";
import { refuse } from "../refusal";
import { postMessage, postToThread, recipientOf, startHelper } from "../sessions/team";
import { serveTools } from "./tool";

const requireCoworker = (session: string | null): string =>
  session ?? refuse("forbidden", "Only a coworker has teammates");

export const teamHandlers = serveTools(teamTools, {
  spawn: {
    description:
      "Hands a part of your work to a helper, who works beside you in the same folder. Its result reaches you as a message; go on or end your turn meanwhile",
    audience: "coworker",
    run: (request, { context, session }) => startHelper(context, requireCoworker(session), request),
  },
  post: {
    description:
      "Writes to a teammate in the same project, or to a helper of yours. An answer reaches you as a message",
    audience: "coworker",
    async run({ to, ...message }, { context, session }) {
      const from = requireCoworker(session);
      if (to.startsWith("group:"))
        return { message_id: await postToThread(context, { ...message, from, to }) };
      return {
        message_id: await postMessage(context, { ...message, from, to: recipientOf(context, from, to) }),
      };
    },
  },
});
