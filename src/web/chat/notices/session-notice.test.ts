import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { expect, test } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../../stores/event-log";
import { contextSummaryState } from "./session-notice";

const warning = (code: string) => ({ type: "warning", payload: { message: "", code } });
const message = (source: string) => ({
  type: "user_message",
  payload: { text: "Go on", attachments: null, source },
});
const TEXT = { type: "text", payload: { text: "Here", message_id: "m" } };

test.each([
  ["nothing was summed up", [TEXT], null],
  ["a warning of another kind", [warning("context_summarizing"), warning("refusal")], "summarizing"],
  ["the coworker went on", [warning("context_summarizing"), TEXT], null],
  ["it has finished", [warning("context_summarizing"), warning("context_summarized"), TEXT], "summarized"],
  ["a notification came", [warning("context_summarized"), message("notification")], "summarized"],
  ["the person wrote again", [warning("context_summarized"), message("send")], null],
])("the state of the summary when %s", (_, events, state) => {
  const numbered = events.map((event, index) => ({ ...event, seq: index + 1, at: 0 }) as SessionEvent);
  expect(contextSummaryState(mergeEvents(EMPTY_LOG, numbered).log)).toBe(state);
});
