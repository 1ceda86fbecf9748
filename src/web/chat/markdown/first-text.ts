import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { logReducer } from "../../stores/event-log";
import { markdownFirstLine } from "./plain-text";

/** The first line that the coworker wrote in a session. */
export const firstTextOf = logReducer<string | null>(null, (found, event: SessionEvent) =>
  found !== null || event.type !== "text" ? found : markdownFirstLine(event.payload.text) || null,
);
