import type { HistorySegment } from "@mivo/shared/runtime/protocol/tools/continuation";
import { expect, it } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../../stores/event-log";
import { done, eventsOf, OTHER_SESSION, SESSION, said, text } from "../../stores/sample-session";
import { chatFirstMessage } from "./first-message";
import { type ChatSession, segmentJoiner } from "./segments";

const part = (session_id: string, through_seq: number, opener_seq: number | null): HistorySegment => ({
  kind: "segment",
  session_id,
  through_seq,
  opener_seq,
  complete_from_start: true,
});

it("joins a chat's sessions without what moved the work between them, and keeps what did not change", () => {
  const join = segmentJoiner();
  const first: ChatSession = {
    sessionId: SESSION,
    harness: "codex",
    log: eventsOf([said("Go"), text("One"), done, text("Summary")]),
    isActive: false,
    part: part(SESSION, 3, null),
    switch: undefined,
    place: undefined,
  };
  const events = eventsOf([said("What happened so far"), text("Two"), done, said("More")]);
  const joinUpTo = (count: number) => {
    log = mergeEvents(log, events.slice(0, count)).log;
    return join([
      first,
      { ...first, sessionId: OTHER_SESSION, log, isActive: true, part: part(OTHER_SESSION, 2, 1) },
    ]);
  };
  let log = EMPTY_LOG;
  const before = joinUpTo(3);
  expect(joinUpTo(3)).toBe(before);
  const after = joinUpTo(4);
  expect(after.segments[0]).toBe(before.segments[0]);
  expect([...after.events].map(({ type, seq }) => `${type} ${seq}`)).toEqual([
    "user_message 1",
    "text 2",
    "done 3",
    "text 2",
    "done 3",
    "user_message 4",
  ]);
  expect(after.events.at(-1)).toBe(events[3]);
});

it("shows a first message with the documents that it names", () => {
  const chat = { scheduled_for: null, started_by_message_id: null, first_message: "Read this" };
  const named =
    "Read this\n\n<shared_documents>\nI am sharing these documents with you:\n- /data/a.pdf\n</shared_documents>";
  expect(chatFirstMessage({ ...chat, pending_first_message: named })).toMatchObject({
    firstMessage: named,
    firstPersonText: "Read this",
  });
  expect(chatFirstMessage({ ...chat, pending_first_message: null })).toMatchObject({
    firstMessage: "Read this",
  });
});

it("hides what Mivo wrote to begin a chat, unless a schedule began it", () => {
  const chat = {
    first_message: "Count the cups",
    first_message_app_owned: true,
    started_by_message_id: null,
    pending_first_message: null,
  } as const;
  expect(chatFirstMessage({ ...chat, scheduled_for: null }).firstMessageAppOwned).toBe(true);
  expect(chatFirstMessage({ ...chat, scheduled_for: "2026-10-02T09:00" })).toEqual({
    firstMessage: "Count the cups",
  });
});
