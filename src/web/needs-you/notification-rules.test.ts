/*
 * Checks both notification rules against tables, where the first entry of a case is the expected
 * answer and the rest is the input.
 */
import { describe, expect, it } from "vitest";
import {
  type HelperRequest,
  type NotificationCandidate,
  shouldNotify,
  showHelperRequest,
} from "./notification-rules";

/**
 * An approval asked at the very moment observing began counts, one from a millisecond earlier
 * doesn't. An undefined earlier state keeps quiet, unlike false.
 */
const candidates: readonly [notifies: boolean, candidate: NotificationCandidate][] = [
  [false, { kind: "approval", eligible: true, askedAt: 999, observingFrom: 1000 }],
  [true, { kind: "approval", eligible: true, askedAt: 1000, observingFrom: 1000 }],
  [false, { kind: "approval", eligible: false, askedAt: 1000, observingFrom: 1000 }],
  [false, { kind: "stopped", previouslyStopped: undefined, stopped: true }],
  [true, { kind: "stopped", previouslyStopped: false, stopped: true }],
  [false, { kind: "stopped", previouslyStopped: true, stopped: true }],
  [true, { kind: "result", scheduled: true, previouslyDone: false, state: "done" }],
  [false, { kind: "result", scheduled: false, previouslyDone: false, state: "done" }],
  [false, { kind: "result", scheduled: true, previouslyDone: undefined, state: "done" }],
];

/**
 * Nothing in this request calls for showing it early, so the cases below change one field at a
 * time.
 */
const waiting: HelperRequest = { isQuestion: false, leadState: "running", leadEndedSince: false, askedAt: 0 };

/**
 * The first two cases mark the edge of the waiting time; those at 0 show that each other reason
 * suffices without waiting.
 */
const requests: readonly [shown: boolean, now: number, request: HelperRequest][] = [
  [false, 59_999, waiting],
  [true, 60_000, waiting],
  [true, 0, { ...waiting, isQuestion: true }],
  [true, 0, { ...waiting, leadState: "done" }],
  [true, 0, { ...waiting, leadEndedSince: true }],
];

describe("notification rules", () => {
  it.each(candidates)("notifies (%s) of %o", (notifies, candidate) => {
    expect(shouldNotify(candidate)).toBe(notifies);
  });

  it.each(requests)("shows (%s) after %i ms a helper's request %o", (shown, now, request) => {
    expect(showHelperRequest(request, now)).toBe(shown);
  });
});
