/*
 * Times single store changes against a board that already follows a crowd of chats, and the
 * building of a new board for comparison. The benches share one board and one rising seq, so each
 * change differs from the last.
 */
import { bench, describe } from "vitest";
import "../i18n/testing";
import { putCachedRecords } from "../stores/records";
import { call, eventsOf, result } from "../stores/sample-session";
import { appendSessionEvents } from "../stores/session-events";
import { applySessionStatuses } from "../stores/sessions";
import { createNeedsYouBoard } from "./board";
import { chat, sessionId, status } from "./sample-board";
import { putManyChats } from "./sample-crowd";

// What an event of one coworker at work costs a person who has 3,000 chats in 200 projects, with 30 coworkers at work.

putManyChats();
const board = createNeedsYouBoard();
// Without a listener the board skips its refresh when a store changes, and the benches would leave
// out most of what they are to time.
board.subscribe(() => {});
board.getSnapshot();

describe("with 3,000 chats in 200 projects", () => {
  let seq = 0;
  for (const [name, index] of [
    ["a chat outside projects", 9],
    ["a thread", 10],
    ["a chat that waits for the person", 3],
  ] as const) {
    const id = sessionId(index + 1);
    bench(`an event of ${name}`, () => {
      seq += 1;
      // Odd numbers open a call and even ones close it: seq 1 appends call-1, seq 2 the result of
      // call-1.
      appendSessionEvents(id, eventsOf([seq % 2 ? call(`call-${seq}`) : result(`call-${seq - 1}`)], seq));
    });
  }

  bench("a coworker begins to work, or is done", () => {
    seq += 1;
    applySessionStatuses([
      status(sessionId(100), { state: seq % 2 ? "running" : "done", last_event_at: seq }),
    ]);
  });

  bench("a chat is read", () => {
    seq += 1;
    putCachedRecords([chat(sessionId(100), "coworker-9", { last_read_at: seq })]);
  });

  bench("the board from nothing", () => {
    createNeedsYouBoard().getSnapshot();
  });
});
