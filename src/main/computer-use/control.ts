/*
 * Turns the app's questions about computer use into tool calls to the Runtime given to `bind`. The
 * other methods go through `ask`, which gives null when nothing is bound, no proof is at hand or
 * the result is not ok. Those that return a value turn this null into false, null or an empty
 * list. Only `authorize` may need two calls, tied together by a ticket.
 */
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { BrowserEntry, BrowserRef } from "@mivo/shared/runtime/computer-use";
import { computerUseTools } from "@mivo/shared/runtime/protocol/tools/computer-use";
import type {
  NoOtherArguments,
  RuntimeTool,
  ToolArgumentsOf,
  ToolOutput,
} from "@mivo/shared/runtime/protocol/tools/define";

/** A little longer than the person has for an answer. */
const CALL_LIMIT_MS = 130_000;

const { app_computer_use } = computerUseTools;

/** Asks the Runtime, which decides who may use the computer and which browsers. Where it does not answer, nobody may. */
export function createComputerUseControl() {
  let runtime: { readonly tools: RuntimeCaller; readonly proof: () => string | undefined } | undefined;

  async function ask<Tool extends RuntimeTool>(
    tool: Tool,
    args: Omit<ToolArgumentsOf<Tool>, "proof">,
  ): Promise<ToolOutput<Tool> | null> {
    // Fetched anew for each call, as it may be undefined at one time and there at another.
    const proof = runtime?.proof();
    if (!runtime || proof === undefined) return null;
    // The cast is for the compiler, which cannot tell that `args` and `proof` together make up the
    // tool's arguments. Nothing is checked at run time here.
    const given = { ...args, proof } as unknown as ToolArgumentsOf<Tool> &
      NoOtherArguments<ToolArgumentsOf<Tool>, Tool>;
    const result = await runtime.tools.call(tool, given, { timeout: CALL_LIMIT_MS });
    return result.ok ? (result.data as ToolOutput<Tool>) : null;
  }

  return {
    bind(tools: RuntimeCaller, proof: () => string | undefined): void {
      runtime = { tools, proof };
    },
    /** Whether the person is yet to be told in a chat what the coworker may do. */
    prepare: async (): Promise<boolean> => (await ask(app_computer_use.prepare, {}))?.notice ?? false,
    retry: async (): Promise<boolean> => (await ask(app_computer_use.retry, {}))?.notice ?? false,
    acknowledge: async (): Promise<boolean> =>
      (await ask(app_computer_use.acknowledge, {}))?.acknowledged ?? false,
    remember: async (session_id: string): Promise<string | null> =>
      (await ask(app_computer_use.remember, { session_id }))?.session_id ?? null,
    notice: async (): Promise<string | null> => (await ask(app_computer_use.notice, {}))?.session_id ?? null,
    browsers: async (): Promise<readonly BrowserEntry[]> =>
      (await ask(app_computer_use.browsers, {}))?.browsers ?? [],
    // Only whether the call went through counts; what the result holds is not looked at.
    removeBrowser: async (key: string): Promise<boolean> =>
      (await ask(app_computer_use.remove_browser, { key })) !== null,
    review: async (): Promise<void> => void (await ask(app_computer_use.review, {})),
    /** Whether a browser may be used; `question` puts it to the person. */
    async authorize(
      browser: BrowserRef,
      expiresUnixMs: number,
      question: () => Promise<boolean>,
    ): Promise<boolean> {
      const expires_at = Number(expiresUnixMs);
      // Refuses NaN, infinite values, fractions and times already past before the Runtime is
      // asked.
      if (!Number.isSafeInteger(expires_at) || expires_at <= Date.now()) return false;
      const begun = await ask(app_computer_use.browser_begin, { browser, expires_at });
      if (begun?.outcome === "allowed") return true;
      const ticket = begun?.ticket;
      if (ticket === undefined) return false;
      // On `prompt` this call puts the question itself and sends the answer; any other outcome
      // with a ticket waits on that ticket. The person's thinking time passes before the answer is
      // sent, so it does not count against that call's limit.
      const answer =
        begun?.outcome === "prompt"
          ? await ask(app_computer_use.browser_answer, { ticket, allowed: await question() })
          : await ask(app_computer_use.browser_wait, { ticket });
      // The Runtime has the last word: even after the person's yes, a missing result is a no.
      return answer?.allowed === true;
    },
  };
}
