import { stateTools } from "@mivo/shared/runtime/protocol/tools/state";
import { listState, readState, writeState } from "../coworkers/state-requests";
import { refuse } from "../refusal";
import { serveTools } from "./tool";

const requireSession = (session: string | null): string =>
  session ?? refuse("forbidden", "Only a coworker's session has values");

export const stateHandlers = serveTools(stateTools, {
  state_set: {
    description: "Writes one of your session's requests to Mivo, under the key that your instructions name",
    audience: "coworker",
    run: (request, { context, session }) => ({
      version: writeState(context, requireSession(session), request),
    }),
  },
  state_get: {
    description:
      "Reads the answer to one of your session's requests, under the key that your instructions name",
    audience: "coworker",
    run: (request, { context, session }) => readState(context, requireSession(session), request),
  },
  state_list: {
    description: "All requests of your session to Mivo, with their answers",
    audience: "coworker",
    run: (request, { context, session }) => ({
      entries: listState(context, requireSession(session), request),
    }),
  },
});
