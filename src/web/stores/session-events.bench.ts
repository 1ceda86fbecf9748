import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { bench, describe } from "vitest";
import { applyTextDeltas } from "./live-text";
import { appendSessionEvents, subscribeSessionEvents } from "./session-events";

// A batch of frames costs the same whatever the session holds already. Another 50 sessions are on screen.

const eventAt = (seq: number): SessionEvent => ({
  type: "tool_result",
  seq,
  at: seq,
  payload: { call_id: `call-${seq}`, is_error: false, output: "done" },
});

for (let other = 0; other < 50; other += 1) {
  appendSessionEvents(`other-${other}`, [eventAt(1)]);
  subscribeSessionEvents(`other-${other}`, () => {
    throw new Error("A session that nothing happened in was told of a change");
  });
}

/** What 200 text deltas a second put into one batch. */
const DELTAS_PER_BATCH = 4;

describe("one batch of frames", () => {
  for (const held of [100, 10_000, 100_000]) {
    const session = `session-${held}`;
    appendSessionEvents(
      session,
      Array.from({ length: held }, (_, index) => eventAt(index + 1)),
    );
    let seq = held;
    let index = 0;
    bench(`for a session of ${held} events`, () => {
      const deltas = Array.from({ length: DELTAS_PER_BATCH }, () => ({
        session_id: session,
        message_id: "m1",
        index: index++,
        delta: "word ",
      }));
      applyTextDeltas(deltas);
      appendSessionEvents(session, [eventAt(++seq), eventAt(++seq)]);
    });
  }
});
