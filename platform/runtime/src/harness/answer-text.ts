import type { AgentListener } from "./agent";
import type { AiApp } from "./apps";

/** Longer than an app takes from a failure's words to the failure itself, and too short for a person to notice. */
const HOLD_MS = 150;

/** What an app says of itself: why it failed, or anything less. */
type Remark = "failure" | "aside";

/**
 * Passes on what an app answers, without what it says of itself as if it were a part of that. Apps tell a failure
 * as an answer first, and some leave it at that; so the beginning of each text waits for a moment.
 */
export function createAnswerText({ remarks }: Pick<AiApp, "remarks">, tell: AgentListener["text"]) {
  let held: { text: string; readonly message: string | null; readonly remark: Remark | null } | null = null;
  let timer: NodeJS.Timeout | undefined;
  /** The message to which the next piece belongs if it has the same; undefined after anything but a text. */
  let current: string | null | undefined;
  let hasFailed = false;

  function remarkIn(text: string): Remark | null {
    if (hasFailed) return "failure";
    if (!remarks) return null;
    return text.startsWith(remarks.failure) ? "failure" : remarks.aside.test(text) ? "aside" : null;
  }

  /** More came after it: what was held is a part of the answer, or of no interest any more. */
  function release(): void {
    clearTimeout(timer);
    const piece = held;
    held = null;
    if (piece && piece.remark !== "aside") tell(piece.text, piece.message);
  }

  return {
    /** A message goes out: its answer has nothing to do with a failure before it. */
    begin(): void {
      if (held?.remark) held = null;
      hasFailed = false;
    },

    write(text: string, message: string | null): void {
      if (hasFailed && held) {
        held.text += text;
        return;
      }
      const isBeginning = message !== current || held?.remark === "aside";
      release();
      current = message;
      if (!isBeginning) {
        tell(text, message);
        return;
      }
      held = { text, message, remark: remarkIn(text) };
      if (!held.remark) timer = setTimeout(release, HOLD_MS);
    },

    /** The app does something else than to write. */
    pause(): void {
      current = undefined;
      if (!hasFailed) release();
    },

    /** The app cannot go on; what it writes now says why. */
    fail(): void {
      release();
      hasFailed = true;
    },
    /** Whether what it wrote last says why it cannot go on. */
    tellsFailure: (): boolean => held?.remark === "failure",

    /** The turn is over; a failure that the app has told properly needs no words from here. */
    end(isFailureTold: boolean): string | null {
      clearTimeout(timer);
      const last = held;
      held = null;
      current = undefined;
      hasFailed = false;
      if (!last || isFailureTold) return null;
      if (remarks && last.text.startsWith(remarks.refusal)) return null;
      if (last.remark === "failure") return last.text.replace(remarks?.failure ?? "", "").trim();
      tell(last.text, last.message);
      return null;
    },
  };
}
