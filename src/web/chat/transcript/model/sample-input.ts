import { SESSION } from "../../../stores/sample-session";
import type { TranscriptInput } from "./model";

/** What the transcript of a sample session is made from. */
export const inputOf = (
  events: TranscriptInput["events"],
  more: Partial<TranscriptInput> = {},
): TranscriptInput => ({
  sessionId: SESSION,
  harness: "claude",
  events,
  outgoing: [],
  ...more,
});
