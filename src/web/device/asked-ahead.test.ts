/*
 * Checks that an answer asked for ahead is handed out a single time, and that one still lying
 * there when the timer fires gives way to a fresh request.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import { runtimeRequests } from "@mivo/shared/bridge/requests/runtime";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { askAhead } from "./asked-ahead";
import { askBridge } from "./bridge";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("gives the answer that was asked ahead once, and none that is old by then", async () => {
  let asked = 0;
  const connection = async () => ({ url: "http://127.0.0.1:4123", token: String(++asked) });
  const bridge = { account: async () => ({}), connection } as unknown as MivoBridge;
  const read = async () => ({ ...(await askBridge(bridge, runtimeRequests.connection)) });
  askAhead(bridge);
  expect([await read(), await read()]).toMatchObject([{ token: "1" }, { token: "2" }]);
  askAhead(bridge);
  vi.runAllTimers();
  // The second asking ahead used up token 3, which the timer cleared unread, so this read goes to
  // the bridge itself.
  expect(await read()).toMatchObject({ token: "4" });
});
