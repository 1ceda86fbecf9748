import { expect, it } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../../stores/event-log";
import { done, eventsOf, failed, OTHER_SESSION, type Step, said, text } from "../../stores/sample-session";
import { failedMessage } from "./resend-failed-turn";

it.each<[name: string, steps: readonly Step[], message: string | null]>([
  ["the message that failed", [said("Go", 1), text("I was"), failed("Odd")], "Go"],
  ["nothing after an answer", [said("Go", 1), failed("Odd"), said("Again", 2), text("Hi"), done], null],
  [
    "nothing that another coworker sent",
    [said("Go", 1, { sender_session_id: OTHER_SESSION }), failed("Odd")],
    null,
  ],
  ["nothing the notice deals with", [said("Go", 1), failed("No start", { phase: "start" })], null],
  ["nothing that may have arrived", [said("Go", 1), failed("Lost", { code: "delivery_uncertain" })], null],
])("offers to send %s again", (_, steps, message) => {
  expect(failedMessage(mergeEvents(EMPTY_LOG, eventsOf(steps)).log)?.text ?? null).toBe(message);
});
