import type { AccountReply } from "@mivo/shared/account/contract";
import { LOCAL_RECORD_ID, ownerScopedKey } from "@mivo/shared/records/owner-scope";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { accountTools, type PolicyAccount } from "@mivo/shared/runtime/protocol/tools/account";
import { createCoalescedRun } from "@mivo/shared/values/serial-queue";
import { reportTo } from "../process/errors";
import type { RecordsRuntime } from "./records-runtime";

// What coworkers may do on this computer stands in the signed-in person's settings. The Runtime reads them itself; it
// is told whose they are.

const { app_machine_policy } = accountTools;

/** Makes the Runtime read the person's settings anew; tells whether it did. */
export async function refreshMachinePolicy(tools: RuntimeCaller): Promise<boolean> {
  const result = await tools.call(app_machine_policy.refresh, {});
  return result.ok && result.data.reloaded;
}

/** Tells the Runtime after each reply of the account service, and after each new connection, whose settings count. */
export function createMachinePolicyWriter({
  tools,
  listen,
}: Pick<RecordsRuntime, "tools" | "listen">): (reply: AccountReply) => void {
  /** None until the account service has replied. */
  let latest: PolicyAccount | null | undefined;
  let accepted: PolicyAccount | null | undefined;

  const send = createCoalescedRun(async () => {
    const account = latest;
    if (account === undefined || account === accepted) return;
    const result = await tools.call(app_machine_policy.account, { account });
    if (result.ok && result.data.reloaded) accepted = account;
  }, reportTo("main.account.request"));

  listen((change) => {
    if (change) return;
    accepted = undefined;
    void send();
  });

  return (reply) => {
    if (!reply.ok) return;
    const { account, offline } = reply;
    const scope = account && ownerScopedKey("settings", LOCAL_RECORD_ID, account);
    const next = scope === null ? null : { scope, offline };
    // The page asks for its account again and again.
    if (latest === undefined || latest?.scope !== next?.scope || latest?.offline !== next?.offline)
      latest = next;
    void send();
  };
}
