import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { expect, it } from "vitest";
import { EMPTY_LOG, mergeEvents } from "../../../stores/event-log";
import { talkMark } from "./talk-mark";

it("changes when something is said or a turn begins or ends, and rests while a coworker works", () => {
  const types = ["user_message", "tool_call", "tool_result", "text", "done", "tool_call", "tool_call"];
  let log = EMPTY_LOG;
  const changes = types.map((type, index) => {
    const before = talkMark(log);
    log = mergeEvents(log, [{ type, payload: {}, seq: index + 1, at: 0 } as unknown as SessionEvent]).log;
    return talkMark(log) !== before;
  });
  expect(changes).toEqual([true, false, false, true, true, true, false]);
});
