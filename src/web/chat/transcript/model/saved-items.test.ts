import { expect, it } from "vitest";
import { done, eventsOf, OTHER_SESSION, SESSION, said, text } from "../../../stores/sample-session";
import { buildTranscript } from "./model";
import { inputOf } from "./sample-input";
import { insertSavedTasks } from "./saved-items";

const events = eventsOf([said("Go", 1), text("One"), done, said("Two", 2), text("Three"), done]);
const learned = (after_seq: number) => ({
  kind: "learned" as const,
  session_id: SESSION,
  after_seq,
  count: 1,
});

it("places markers behind their event, and tasks of sessions that are not shown behind their turn", () => {
  const chat = {
    coworker_id: "ana",
    session_ids: [SESSION, OTHER_SESSION],
    // At the end of the first turn, before the second's text, ahead of the log.
    history_events: [learned(3), learned(4), learned(9)],
    saved_tasks: [{ task_id: "lost", session_id: OTHER_SESSION, after_seq: 2, after_turn: 1 }],
  };
  const segments = [
    { sessionId: SESSION, harness: "claude", events },
    { sessionId: "ses_new", harness: "claude", events: [] },
  ];
  const { model, before } = insertSavedTasks(
    buildTranscript(inputOf(events, { segments })),
    chat,
    events,
    segments,
  );
  expect(model.turns.map(({ items }) => items.map(({ type }) => type))).toEqual([
    ["text", "history"],
    ["history", "text"],
  ]);
  expect([...before].map(([turn, items]) => [turn, ...items.map(({ key }) => key)])).toEqual([
    [1, "saved-lost"],
  ]);
});
