/*
 * Checks how a time is put into words in each unit, and that unreadable or missing times give no
 * result.
 */
import { expect, it } from "vitest";
import { relativeTimeOf } from "./relay";

/**
 * Passed in as the present, so the results do not depend on the clock.
 */
const NOW = Date.parse("2026-05-04T12:00:00Z");

it.each([
  ["2026-05-04T11:59:30Z", "30 seconds ago"],
  ["2026-05-04T11:54:40Z", "5 minutes ago"],
  ["2026-05-04T09:00:00Z", "3 hours ago"],
  ["2026-05-01T12:00:00Z", "3 days ago"],
  ["yesterday", undefined],
  [undefined, undefined],
])("says how long ago %s was", (time, said) => {
  expect(relativeTimeOf(time, "en", NOW)?.relative).toBe(said);
});
