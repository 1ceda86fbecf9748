import type { SessionListEntry } from "@mivo/shared/runtime/protocol/session";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { beforeEach, expect, it, vi } from "vitest";
import {
  applySessionStatus,
  applySessionStatuses,
  getSessionStatus,
  getSessions,
  resetSessionStores,
  setSessionList,
  subscribeSessionList,
  subscribeSessionStatuses,
} from "./sessions";

const status = (session_id: string, fields: Partial<SessionStatus>) =>
  ({ session_id, ...fields }) as SessionStatus;
const entry = (session_id: string) => ({ session_id, state: "running" }) as SessionListEntry;

beforeEach(resetSessionStores);

it("takes the statuses of many sessions as one change, and keeps what did not change", () => {
  setSessionList(["a", "b", "c"].map(entry));
  const [, , unchanged] = getSessions();
  const listener = vi.fn();
  const stops = [subscribeSessionList(listener), subscribeSessionStatuses(listener)];
  const newest = [status("a", { state: "done" }), status("b", { state: "failed" }), status("x", {})];
  applySessionStatuses(newest);
  expect(listener).toHaveBeenCalledTimes(2);
  expect(getSessions().map(({ state }) => state)).toEqual(["done", "failed", "running"]);
  expect(getSessions()[2]).toBe(unchanged);
  applySessionStatuses(newest);
  expect(listener).toHaveBeenCalledTimes(2);
  for (const stop of stops) stop();
});

it("remembers why a session's AI app was chosen", () => {
  const routing = { reason: "default" } as unknown as NonNullable<SessionStatus["routing"]>;
  applySessionStatus(status("a", { routing }));
  applySessionStatus(status("a", { state: "done" }));
  expect(getSessionStatus("a")).toMatchObject({ state: "done", routing });
});
