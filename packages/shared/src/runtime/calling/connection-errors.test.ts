/*
 * Pins down how errors and connection states are sorted into timeout, lost connection, caller's
 * abort and unavailable Runtime. Errors are built by hand and connections are plain objects with
 * just the methods a check reads, so no client or network takes part.
 */
import { describe, expect, it } from "vitest";
import { recordTools } from "../protocol/tools/records";
import {
  abortedByCaller,
  connectionLossTracker,
  isLostRecordConnection,
  isNotConnected,
  isRuntimeUnavailableHttp,
  isTimeoutError,
} from "./connection-errors";

/** An error as the MCP client raises it. */
const clientError = (code: string, data?: object) => Object.assign(new Error("failed"), { code, data });

describe("a failed call", () => {
  it("timed out, lost its connection, or was ended by the person", () => {
    const timeout = new DOMException("late", "TimeoutError");
    expect([timeout, clientError("REQUEST_TIMEOUT"), new Error("late")].map(isTimeoutError)).toEqual([
      true,
      true,
      false,
    ]);
    expect([new Error("Not connected"), clientError("CONNECTION_CLOSED")].every(isNotConnected)).toBe(true);
    // The reason decides, not the abort itself: a signal that ran out of time carries a
    // TimeoutError, while a bare abort() carries an AbortError and counts as the caller's.
    expect(abortedByCaller(AbortSignal.abort(timeout))).toBe(false);
    expect(abortedByCaller(AbortSignal.abort())).toBe(true);
    expect(abortedByCaller(undefined)).toBe(false);
  });

  it.each([
    [502, "", true],
    [500, "runtime_unreachable", true],
    [500, "other", false],
  ])("with the HTTP status %i and the text %j", (status, text, unavailable) => {
    // The schema asks only for some text as `code`, so status and text alone decide the outcome.
    expect(isRuntimeUnavailableHttp(clientError("CLIENT_HTTP_NOT_IMPLEMENTED", { status, text }))).toBe(
      unavailable,
    );
  });

  it("counts as lost once the connection was replaced or is reconnecting", () => {
    let epoch = 1;
    let state: "connected" | "reconnecting" = "connected";
    const tracker = connectionLossTracker({ connectionEpoch: () => epoch, connectionState: () => state });
    expect(tracker.lost()).toBe(false);
    state = "reconnecting";
    expect(tracker.lost()).toBe(true);
    state = "connected";
    // The state is "connected" again, so only the epoch, 2 against the 1 remembered at creation,
    // still makes this a loss.
    epoch = 2;
    expect(tracker.timedOutAfterLoss(clientError("REQUEST_TIMEOUT"))).toBe(true);
    expect(tracker.timedOutAfterLoss(new Error("other"))).toBe(false);
    expect(connectionLossTracker(undefined).lost()).toBe(false);
  });

  it("may read a record again only on a connection that went away", () => {
    const closed = clientError("CONNECTION_CLOSED");
    const gone = { connectionState: () => "closed" as const };
    expect(isLostRecordConnection(recordTools.records_get, gone, false, closed)).toBe(true);
    expect(isLostRecordConnection(recordTools.records_get, {}, false, closed)).toBe(false);
    // Listing is refused even with `lost` true and a closed connection, because the tool must be
    // marked as reading a record.
    expect(isLostRecordConnection(recordTools.records_list, gone, true, closed)).toBe(false);
  });
});
