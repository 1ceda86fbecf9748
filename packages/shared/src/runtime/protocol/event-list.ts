import { z } from "zod";
import { recordSkippedEvent } from "../../report/refusals";
import { type SessionEvent, SessionEventSchema } from "./events";

/** A list of session events. An event that this version does not understand is noted and left out. */
export const TolerantEventsSchema = z.array(z.unknown()).transform((list) => {
  const events: SessionEvent[] = [];
  for (const raw of list) {
    const event = SessionEventSchema.safeParse(raw);
    if (event.success) events.push(event.data);
    else noteSkippedEvent(raw);
  }
  return events;
});

/** `events` */
export const EventsOutputSchema = z.object({
  events: TolerantEventsSchema,
  next_seq: z.int().min(0),
  /** Where the page before this one ends, for one that was read backwards; null for the first. */
  previous_seq: z.int().min(1).nullish(),
});

const SKIPPED_LIMIT = 64;
const noted = new Set<string>();

/** Notes an event that could not be read, once per type and kind however often it comes. */
export function noteSkippedEvent(raw: unknown): void {
  const { type, payload } = fieldsOf(raw);
  const typeLabel = labelOf(type);
  const kindLabel = labelOf(fieldsOf(payload).kind);
  const key = `${typeLabel}/${kindLabel}`;
  if (noted.has(key)) return;
  noted.add(key);
  recordSkippedEvent(typeLabel, kindLabel);
}

function fieldsOf(value: unknown): Readonly<Record<string, unknown>> {
  return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};
}

function labelOf(value: unknown): string {
  return typeof value === "string" ? value.slice(0, SKIPPED_LIMIT) : "?";
}
