import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { activeSessionOf } from "../../stores/records";
import { getSessionEvents } from "../../stores/session-events";
import { chatIdOf, type SendResult } from "./outcome";
import type { RunCommand } from "./permission-reply";
import { resumeStart } from "./resume";

const resends = new WeakMap<SessionEvent, Promise<SendResult>>();

/** One try for each failure of the chat's session, however often it is asked for; another once that failed. */
function onceForLastFailure(chatId: string, run: () => Promise<SendResult>): Promise<SendResult> {
  const failure = getSessionEvents(activeSessionOf(chatId)).findLast(
    ({ type }) => type === "error" || type === "rate_limited",
  );
  if (!failure) return run();
  const known = resends.get(failure);
  if (known) return known;
  const result = run().then((outcome) => {
    if (!outcome.ok) resends.delete(failure);
    return outcome;
  });
  resends.set(failure, result);
  return result;
}

/** Has the coworker carry out what it did not answer, where that stands. */
export function sendAgain(id: string): Promise<SendResult> {
  const chatId = chatIdOf(id);
  return onceForLastFailure(chatId, () => resumeStart(chatId));
}

/** The same as a command of the chat's screen, whose notice offers another try where it fails. */
export function sendAgainAsCommand(
  run: RunCommand,
  chatId: string,
  onResult: (result: SendResult) => void,
): void {
  run(
    async (finish) => {
      const result = await sendAgain(chatId);
      finish(result);
      onResult(result);
    },
    () => sendAgainAsCommand(run, chatId, onResult),
  );
}
