import { computerUseTools } from "@mivo/shared/runtime/protocol/tools/computer-use";
import type { RuntimeContext } from "../context";
import { serveTools } from "./tool";

/** The computer use of this Runtime, for the main process that proves itself. */
function provenHost({ computerUse }: RuntimeContext, proof: string) {
  computerUse.requireHost(proof);
  return computerUse;
}

export const computerUseHandlers = serveTools(computerUseTools, {
  app_computer_use: {
    prepare: {
      description: "Get the screen ready before a chat begins",
      run: ({ proof }, { context }) => provenHost(context, proof).prepareForChat(),
    },
    retry: {
      description: "Whether the person is yet to be told of computer use",
      run: ({ proof }, { context }) => provenHost(context, proof).retry(),
    },
    acknowledge: {
      description: "The person has read what computer use means",
      run: ({ proof }, { context }) => ({ acknowledged: provenHost(context, proof).acknowledge() }),
    },
    remember: {
      description: "Show what computer use means in the chat of a session",
      run: ({ proof, session_id }, { context }) => ({
        session_id: provenHost(context, proof).remember(session_id),
      }),
    },
    notice: {
      description: "The session in whose chat that shows",
      run: ({ proof }, { context }) => ({ session_id: provenHost(context, proof).notice() }),
    },
    browsers: {
      description: "The browsers that coworkers may use",
      run: ({ proof }, { context }) => ({ browsers: provenHost(context, proof).browsers() }),
    },
    remove_browser: {
      description: "Allow a browser no more",
      async run({ proof, key }, { context }) {
        await provenHost(context, proof).removeBrowser(key);
        return {};
      },
    },
    review: {
      description: "Look again at what the system allows",
      run({ proof }, { context }) {
        provenHost(context, proof);
        return {};
      },
    },
    browser_begin: {
      description: "A coworker wants to use a browser",
      run: ({ proof, browser, expires_at }, { context }) =>
        provenHost(context, proof).beginBrowser(browser, expires_at),
    },
    browser_wait: {
      description: "Wait for what the person says about a browser",
      run: async ({ proof, ticket }, { context }) => ({
        allowed: await provenHost(context, proof).waitForBrowser(ticket),
      }),
    },
    browser_answer: {
      description: "What the person says about a browser",
      run: ({ proof, ticket, allowed }, { context }) => ({
        allowed: provenHost(context, proof).answerBrowser(ticket, allowed),
      }),
    },
  },
});
