/*
 * Collects the ids of messages between sessions from newly added events and asks for those
 * messages until the store has them. New events and a change of Runtime both end in the same read
 * over one shared set, so an id that came while there was no Runtime is asked for once there is
 * one.
 */
import { messageSeqMap } from "@mivo/shared/runtime/calling/history-provenance";
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { currentRuntime, onRuntimeChange } from "../stores/current-runtime";
import { getSessionEvents, onNewSessionEvents } from "../stores/session-events";
import { hasPendingInteraction } from "../stores/session-messages";
import { readMessagesToCopy } from "./session-readers";

/** Reads the messages between sessions that events announce, until the returned function is called. */
export function watchSessionMessages(): () => void {
  const wanted = new Set<string>();

  function readWanted() {
    // An id leaves the set only once its message is in the store, so one whose read failed is
    // tried again at the next event or Runtime change.
    for (const id of wanted) if (hasPendingInteraction(id)) wanted.delete(id);
    const tools = currentRuntime();
    if (tools && wanted.size > 0) void readMessagesToCopy(tools, [...wanted]);
  }

  const stopEvents = onNewSessionEvents((added) => {
    for (const [sessionId, events] of added)
      for (const id of messageSeqMap(withCalls(sessionId, events)).keys()) wanted.add(id);
    readWanted();
  });
  const stopRuntime = onRuntimeChange(readWanted);
  return () => {
    stopEvents();
    stopRuntime();
  };
}

/** A result tells of a message only together with its call, which may have come long before. */
function withCalls(sessionId: string, events: readonly SessionEvent[]): readonly SessionEvent[] {
  const calls = events.flatMap((event) => {
    if (event.type !== "tool_result" || !event.payload.output.includes("msg_")) return [];
    const { call_id } = event.payload;
    const call = getSessionEvents(sessionId).findLast(
      (earlier) => earlier.type === "tool_call" && earlier.payload.call_id === call_id,
    );
    return call ? [call] : [];
  });
  // The call goes before its result, as in the log.
  return calls.length > 0 ? [...calls, ...events] : events;
}
