/*
 * Tracks the open questions by ticket and the refusals by browser key. Beginning hands out a new
 * ticket, or the one already open for the same browser, and everyone who waits on a ticket gets
 * the same answer. An answer, the time limit or the end settles a question and removes it. Only
 * refusals are kept, so after a yes the next begin asks again.
 */
import { randomUUID } from "node:crypto";
import type { BrowserRef } from "@mivo/shared/runtime/computer-use";

interface Question {
  readonly browser: BrowserRef;
  readonly answered: Promise<boolean>;
  settle(allowed: boolean): void;
}

type Begun =
  | { readonly outcome: "allowed" | "denied" }
  | { readonly outcome: "prompt" | "wait"; readonly ticket: string };

/** What the person is asked about browsers while one coworker uses the computer. A no, or no answer, counts until that is over. */
export function createBrowserQuestions() {
  const questions = new Map<string, Question>();
  const refused = new Set<string>();

  return {
    begin(browser: BrowserRef, msLeft: number): Begun {
      // Having no time left is a no for this call alone; it does not add the browser to the
      // refusals.
      if (refused.has(browser.key) || msLeft <= 0) return { outcome: "denied" };
      const open = [...questions].find(
        ([
          ,
          {
            browser: { key },
          },
        ]) => key === browser.key,
      );
      // Joining an open question does not extend its time, whatever msLeft the later caller
      // brings.
      if (open) return { outcome: "wait", ticket: open[0] };
      const ticket = randomUUID();
      const answered = new Promise<boolean>((resolve) => {
        const timer = setTimeout(() => {
          // Else each further try would ask somebody who is not there.
          refused.add(browser.key);
          settle(false);
        }, msLeft);
        // An open question alone does not keep the process alive.
        timer.unref();
        function settle(allowed: boolean): void {
          clearTimeout(timer);
          // From here on the ticket is unknown, so a second answer returns null and changes
          // nothing.
          questions.delete(ticket);
          resolve(allowed);
        }
        questions.set(ticket, {
          browser,
          settle,
          // The constant is not yet assigned while the promise's executor runs, so reading it here
          // directly would throw; the getter reads it later.
          get answered() {
            return answered;
          },
        });
      });
      return { outcome: "prompt", ticket };
    },
    /** The browser that was allowed, or null. */
    answer(ticket: string, allowed: boolean): BrowserRef | null {
      const question = questions.get(ticket);
      if (!question) return null;
      if (!allowed) refused.add(question.browser.key);
      question.settle(allowed);
      return allowed ? question.browser : null;
    },
    // An unknown or settled ticket gives false, even after a yes, so waiting has to begin while
    // the question is open.
    wait: async (ticket: string): Promise<boolean> => (await questions.get(ticket)?.answered) ?? false,
    end(): void {
      // Those who still wait get false, but their browsers are not added to the refusals.
      for (const question of [...questions.values()]) question.settle(false);
    },
  };
}
export type BrowserQuestions = ReturnType<typeof createBrowserQuestions>;
