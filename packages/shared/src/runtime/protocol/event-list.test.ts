/*
 * Checks that a list with unreadable events still yields the readable ones in order, and leaves
 * one breadcrumb per type and kind.
 */
import { expect, it } from "vitest";
import { runtimeBreadcrumbs } from "../../report/refusals";
import { TolerantEventsSchema } from "./event-list";
import { SAMPLE_EVENTS, sampleEvent } from "./sample-events";

it("leaves out what it does not understand, and notes each kind once", () => {
  const unknown = { seq: 1, at: 1, type: "dream", payload: { kind: "a".repeat(70) } };
  const broken = { ...sampleEvent("text"), payload: { text: 1 } };
  const list = [unknown, ...SAMPLE_EVENTS, 7, broken, { ...unknown, seq: 2 }];

  expect(TolerantEventsSchema.parse(list)).toEqual(SAMPLE_EVENTS);
  // The noted kinds outlive a single parse, so this second list adds no breadcrumb: `unknown` is
  // already noted, and null shares the label `?/?` with the 7 above.
  expect(TolerantEventsSchema.parse([unknown, null])).toEqual([]);
  expect(runtimeBreadcrumbs().map(({ data }) => data)).toEqual(
    [`dream/${"a".repeat(60)}`, "?/?", "text/?"].map((field) => ({
      tool: "events",
      code: "unknown_event",
      field,
    })),
  );
});
