import { continuationTools } from "@mivo/shared/runtime/protocol/tools/continuation";
import { serveTools } from "./tool";

export const continuationHandlers = serveTools(continuationTools, {
  continue_session: {
    start: {
      description: "Move the work of a chat to a new session, on another AI app or model",
      run: (start, { context }) => context.continuations.begin(start),
    },
    read: {
      description: "How far the move has come",
      run: (key, { context }) => context.continuations.read(key),
    },
    cancel: {
      description: "Leave the work where it is",
      run: (key, { context }) => context.continuations.cancel(key),
    },
    retry: {
      description: "Begin a failed move anew, or another one in its place",
      run: ({ replacement, ...key }, { context }) => context.continuations.retry(key, replacement),
    },
  },
  continuation_history: {
    description: "The history of a chat over all its sessions, a page at a time",
    run: (request, { context }) => context.continuations.history(request),
  },
});
