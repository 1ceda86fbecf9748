/*
 * Gives the sample session's events fixed clock times and wraps them as transcript input for one
 * sample project.
 */
import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { TranscriptInput } from "../chat/transcript/model/model";
import { inputOf } from "../chat/transcript/model/sample-input";
import { eventsOf, type Step } from "../stores/sample-session";

// The sample session, at work one morning on some reports.

export const MORNING = new Date(2026, 4, 4, 9, 12).getTime();

/**
 * The time follows from seq alone, 20 seconds for each number: an event with seq 3 lands one
 * minute after MORNING.
 */
export const morningEvents = (steps: readonly Step[], firstSeq?: number): readonly SessionEvent[] =>
  eventsOf(steps, firstSeq).map((event) => ({ ...event, at: MORNING + event.seq * 20_000 }));

export const chatOf = (events: TranscriptInput["events"]): TranscriptInput =>
  inputOf(events, { project: "Reports", cwd: "/home/ana/Reports" });
