/*
 * Builds small event logs from steps and compares the sequence number that failureToTryAgain
 * gives, where null means no offer.
 */
import type { Unanswered } from "@mivo/shared/runtime/protocol/status";
import { expect, it } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../../stores/event-log";
import { eventsOf, failed, type Step, said, text } from "../../stores/sample-session";
import { failureToTryAgain } from "./resend-failed-turn";

const BROKE_OFF: Unanswered = { key: "", ending: "failed", has_begun: true };

// The second case is null because its unanswered list is empty. The last two pass the same failed
// entry as the first, so their null has to come from how the log's error is classified.
it.each<[name: string, steps: readonly Step[], unanswered: readonly Unanswered[], seq: number | null]>([
  ["one that a restart cut off", [said("Go", 1), failed("daemon restarted")], [BROKE_OFF], 2],
  ["nothing that has been answered", [said("Go", 1), failed("Odd")], [], null],
  ["nothing that the notice does", [said("Go", 1), text("I was"), failed("Odd")], [BROKE_OFF], null],
  [
    "nothing that may have arrived",
    [said("Go", 1), failed("Lost", { code: "delivery_uncertain" })],
    [BROKE_OFF],
    null,
  ],
])("offers to send %s again", (_, steps, unanswered, seq) => {
  expect(failureToTryAgain(mergeEvents(EMPTY_LOG, eventsOf(steps)).log, unanswered)).toBe(seq);
});
