/*
 * Tests what wrapped tools do when their connection goes away: calls move to the next one,
 * recovery is refused, or long reads are aborted. `open` wraps a fake client with a real
 * connection owner and makes its tools the `current` ones, while `load` counts itself and opens a
 * connection whose calls succeed. The tests change this shared state, so it is renewed before each
 * of them.
 */
import { adminTimeoutOf } from "@mivo/shared/report/handled-detail";
import type { RuntimeCaller, RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import { clientError } from "@mivo/shared/runtime/calling/connection-errors";
import type { McpClient } from "@mivo/shared/runtime/calling/mcp-client";
import { recordTools } from "@mivo/shared/runtime/protocol/tools/records";
import { beforeEach, expect, it, vi } from "vitest";
import { z } from "zod";
import { createConnectionOwner } from "./connection-owner";
import { awaitCurrentTools, wrapConnectionTools } from "./tools-wrapper";

const timeout = () => clientError("REQUEST_TIMEOUT", "Request timed out");
const connection = { url: "http://127.0.0.1:4123", token: "t" };

let owner: ReturnType<typeof createConnectionOwner>;
let current: RuntimeCaller | null;
let loads: number;
let isWakeConfirmed: boolean;
beforeEach(() => {
  owner = createConnectionOwner(async () => connection);
  [current, loads, isWakeConfirmed] = [null, 0, true];
});

/** Opens a connection whose calls end as told, and makes it the current one. */
function open(callTool: RuntimeConnection["callTool"], onClose = () => {}) {
  // The wrapper puts its `onclose` handler on this bare object, so a test can close the client by
  // calling it.
  const client: Pick<McpClient, "onclose"> = {};
  const finish = owner.loading();
  const { tools, state } = wrapConnectionTools(client, { callTool }, owner, {
    onPowerLoss: () => {},
    onClose,
    // Uses the real waiting logic, which calls `load` only when nobody is loading for the current
    // epoch.
    reopen: () =>
      awaitCurrentTools(
        owner,
        () => true,
        () => current,
        load,
      ),
    wakeConfirmed: () => isWakeConfirmed,
  });
  current = tools;
  owner.opened();
  finish(tools);
  return { client, tools, state };
}
function load() {
  loads += 1;
  open(async () => ({ structuredContent: {} }));
}

it("leads all calls that a sleep cut off to one new connection", async () => {
  const { tools } = open(() => Promise.reject(timeout()));
  const record = { collection: "chats", id: "a" } as const;
  const read = () => tools.call({ ...recordTools.records_get, output: () => z.object({}) }, record);
  expect(await Promise.all([read(), read(), read()])).toEqual(Array(3).fill({ ok: true, data: {} }));
  // The first failed call retires the connection, moving the epoch from 0 to 1; the other two find
  // it already recovered and share the result, so one load is enough.
  expect([loads, owner.epoch()]).toEqual([1, 1]);
  expect([tools.connection.connectionState?.(), current?.connection.connectionState?.()]).toEqual([
    "closed",
    "connected",
  ]);
  // Once recovered, the wrapper no longer looks at `stillConnected`, so even `false` leads to the
  // current tools, without another load.
  expect(await tools.connection.recoverAfterWake?.(false)).toBe(current);
  expect(loads).toBe(1);
});

it("recovers nothing where no sleep is known of, and gives up when there is no next connection", async () => {
  isWakeConfirmed = false;
  const { tools } = open(() => Promise.reject(timeout()));
  // A refusal is a plain null rather than a promise, so nothing is awaited here.
  expect([tools.connection.recoverAfterWake?.(true), tools.connection.recoverAfterWake?.(false)]).toEqual([
    null,
    null,
  ]);

  owner = createConnectionOwner(async () => ({ error: "no Runtime" }));
  const { tools: lost } = open(() => Promise.reject(timeout()));
  await owner.reconnect();
  // The epoch has moved on but the client was not closed, which reads as "reconnecting" rather
  // than "closed".
  expect(lost.connection.connectionState?.()).toBe("reconnecting");
  expect(await lost.connection.reconnect?.()).toBeNull();
});

it("retires a connection once, when its client closes", () => {
  const onClose = vi.fn();
  const { client } = open(async () => ({}), onClose);
  client.onclose?.();
  client.onclose?.();
  // The second close finds the epoch already moved, so the owner loses the connection once, yet
  // the listener hears both closes.
  expect([owner.epoch(), onClose.mock.calls.length]).toEqual([1, 2]);
});

it("ends long reads of the Runtime's sessions with their connection, and no other call", async () => {
  const signals: (AbortSignal | undefined)[] = [];
  const failure = timeout();
  const { tools } = open(async (_request, options) => {
    signals.push(options?.signal);
    // Losing the connection before the throw moves the epoch from 0 to 1 and aborts the signal
    // given to the long read.
    owner.lost();
    throw failure;
  });
  const call = (action: string) =>
    tools.connection.callTool({ name: "runtime_admin", arguments: { action } });
  await expect(call("sessions")).rejects.toBe(failure);
  expect(adminTimeoutOf(failure)).toEqual({
    action: "sessions",
    local_connection: { sent_generation: 0, timeout_generation: 1, replacement_seen: false },
  });
  // An action that the schema does not accept is passed on with its own options, here none, so no
  // signal reaches it.
  await expect(call("restart")).rejects.toBe(failure);
  expect([signals[0]?.aborted, signals[1]]).toEqual([true, undefined]);
});
