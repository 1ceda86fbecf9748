import type { AccountReply } from "@mivo/shared/account/contract";
import { LOCAL_RECORD_ID, ownerScopedKey } from "@mivo/shared/records/owner-scope";
import { callRuntimeTool } from "@mivo/shared/runtime/calling/call";
import { z } from "zod";
import { createCoalescedRun } from "../process/serial-queue";
import type { RuntimeTools } from "./client";
import type { RecordsRuntime } from "./records-runtime";

// What coworkers may do on this computer stands in the signed-in person's settings. The Runtime reads them itself; it
// is told whose they are.

/** Plain. */
export const MachinePolicySchema = z.object({
  /** Key of the account's settings record. */
  scope: z.string().max(256).meta({ secretProtocol: true }),
  /** Whether the account could not be confirmed, so that the stored one counts. */
  offline: z.boolean(),
});
export type MachinePolicy = z.infer<typeof MachinePolicySchema>;

type MachinePolicyRequest =
  { readonly action: "account"; readonly account: MachinePolicy | null } | { readonly action: "refresh" };

const ReplySchema = z.strictObject({ reloaded: z.boolean() });

/** Whether the Runtime took the policy in. */
async function sendMachinePolicy(tools: RuntimeTools, request: MachinePolicyRequest): Promise<boolean> {
  const result = await callRuntimeTool(tools, "app_machine_policy", { ...request }, ReplySchema);
  return result.ok && result.data.reloaded;
}

/** Makes the Runtime read the person's settings anew. */
export const refreshMachinePolicy = (tools: RuntimeTools): Promise<boolean> =>
  sendMachinePolicy(tools, { action: "refresh" });

/** Tells the Runtime after each reply of the account service, and after each new connection, whose settings count. */
export function createMachinePolicyWriter({
  tools,
  listen,
}: Pick<RecordsRuntime, "tools" | "listen">): (reply: AccountReply) => void {
  /** None until the account service has replied. */
  let latest: MachinePolicy | null | undefined;
  let accepted: MachinePolicy | null | undefined;

  const send = createCoalescedRun(async () => {
    const account = latest;
    if (account === undefined || account === accepted) return;
    if (await sendMachinePolicy(tools, { action: "account", account })) accepted = account;
  });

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
