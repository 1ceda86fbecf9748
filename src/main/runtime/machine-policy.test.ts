/*
 * Drives the machine policy writer with a fake tool caller that records each account it is sent,
 * and checks after each step what went out. The fake's answer decides whether the writer counts an
 * account as accepted, so the steps build on one another and their order matters.
 */
import type { AccountReply } from "@mivo/shared/account/contract";
import { callerOver, type ToolResult } from "@mivo/shared/runtime/calling/call";
import type { ToolArguments } from "@mivo/shared/runtime/calling/history-provenance";
import { expect, it } from "vitest";
import { createMachinePolicyWriter } from "./machine-policy";
import type { RecordListener } from "./records-runtime";

it("tells the Runtime whose settings count, once for each change and connection", async () => {
  const sent: unknown[] = [];
  let reloaded = true;
  let reopen: RecordListener = () => {};
  const write = createMachinePolicyWriter({
    tools: callerOver({
      connectionEpoch: () => 0,
      async callTool({ arguments: args }: { arguments?: ToolArguments }) {
        sent.push(args?.account);
        return { structuredContent: { reloaded } } as ToolResult;
      },
    }),
    listen: (listener) => {
      reopen = listener;
    },
  });
  const settled = () => new Promise((resolve) => setTimeout(resolve, 5));
  const expectSent = async (...accounts: unknown[]) => {
    await settled();
    // Emptying the list with splice makes each check cover only what was sent since the one
    // before.
    expect(sent.splice(0)).toEqual(accounts);
  };
  const reply = (offline: boolean): AccountReply => ({
    ok: true,
    account: { user_id: "ada", organization_id: "org", email: "ada@example.org" },
    offline,
  });
  const policy = (offline: boolean) => ({ scope: '["org","ada","local"]', offline });

  // Neither a new connection nor a failed reply leads to a call while no account is known.
  reopen(null);
  write({ ok: false, error: "failed" });
  await expectSent();
  write(reply(false));
  write(reply(false));
  await expectSent(policy(false));
  write(reply(true));
  await expectSent(policy(true));
  reopen(null);
  await expectSent(policy(true));
  // An account that the Runtime did not take up is not remembered as accepted, so the same reply
  // sends null once more. After that is accepted, a third equal reply sends nothing.
  reloaded = false;
  write({ ok: true, account: null, offline: false });
  await expectSent(null);
  reloaded = true;
  write({ ok: true, account: null, offline: false });
  await expectSent(null);
  write({ ok: true, account: null, offline: false });
  await expectSent();
});
