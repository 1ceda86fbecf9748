import type { ReactNode } from "react";
import { markdownFirstLine } from "../../chat/markdown/plain-text";
import { type EventLog, logReducer } from "../../stores/event-log";
import { useSessionEvents } from "../../stores/session-events";

const NOTHING = { said: "", summary: "" };

const readSummary = logReducer(NOTHING, (before, event) => {
  switch (event.type) {
    case "text":
      // What its helpers write is not for the person.
      if (event.payload.parent_tool_use_id) return before;
      return { ...before, said: `${before.said}\n\n${event.payload.text}` };
    case "tool_call":
      return { ...before, said: "" };
    case "done":
      return { said: "", summary: markdownFirstLine(event.payload.summary ?? before.said) };
    default:
      return before;
  }
});

/** What the coworker reported in the end, in a line; empty where it only worked. */
export const runSummary = (events: EventLog): string => readSummary(events).summary;

interface RunSummaryProps {
  readonly sessionId: string;
  readonly children: (summary: string) => ReactNode;
}

export const RunSummary = ({ sessionId, children }: RunSummaryProps) =>
  children(runSummary(useSessionEvents(sessionId)));
