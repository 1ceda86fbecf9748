import type { Event } from "@sentry/core";

// Reports that are too big for the service are lost whole: what is oldest in them goes first.

/** Bytes that an event may have as JSON. */
const EVENT_BUDGET = 900_000;

const bytesOf = (value: unknown): number => Buffer.byteLength(JSON.stringify(value) ?? "null");

/** The newest members that fit as JSON into that many bytes, each written once. */
export function newestWithin<Member, Written = Member>(
  members: readonly Member[],
  budget: number,
  write: (member: Member) => Written,
): readonly Written[] {
  const written: Written[] = [];
  let size = "[]".length;
  for (const member of members.toReversed()) {
    const next = write(member);
    size += bytesOf(next) + (written.length > 0 ? ",".length : 0);
    if (size > budget) break;
    written.push(next);
  }
  return written.reverse();
}

/** Leaves out the oldest breadcrumbs of an event that is too big. */
export function fitEvent(event: Event): Event {
  const { breadcrumbs = [], ...rest } = event;
  if (breadcrumbs.length === 0) return event;
  const whole = bytesOf(event);
  if (whole <= EVENT_BUDGET) return event;
  const others = bytesOf({ ...rest, breadcrumbs: [] }) - "[]".length;
  return {
    ...event,
    breadcrumbs: [...newestWithin(breadcrumbs, EVENT_BUDGET - others, (breadcrumb) => breadcrumb)],
  };
}
