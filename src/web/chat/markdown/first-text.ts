import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import { logReducer } from "../../stores/event-log";
import { markdownFirstLine } from "./plain-text";

/** The first line that the coworker wrote, as it is known with one more event. */
export const firstTextAfter = (found: string | null, event: SessionEvent): string | null =>
  found !== null || event.type !== "text" ? found : markdownFirstLine(event.payload.text) || null;

/** The first line that the coworker wrote in a session. */
export const firstTextOf = logReducer<string | null>(null, firstTextAfter);
