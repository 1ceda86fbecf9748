import { join } from "node:path";
import type { Account } from "@mivo/shared/account/contract";
import { accountTools } from "@mivo/shared/runtime/protocol/tools/account";
import { createCoalescedRun } from "@mivo/shared/values/serial-queue";
import { reportMainError } from "../process/errors";
import type { RecordsRuntime } from "../runtime/records-runtime";
import { writePrivateFile } from "./vault";

type ScheduleAccount = Pick<Account, "user_id" | "organization_id">;

/**
 * Tells the Runtime whose scheduled tasks may run on this computer: by a file that it reads at its start, and by a
 * call that each new connection repeats. Completes once the Runtime has heard of an account; never fails.
 */
export function createScheduleAccountWriter(
  { tools, listen }: Pick<RecordsRuntime, "tools" | "listen">,
  runtimeDirectory: string,
): (account: ScheduleAccount | null) => Promise<void> {
  const file = join(runtimeDirectory, "desktop-schedule-account.json");
  const report = (error: unknown) => reportMainError(error, { site: "main.account.request" });
  let written: string | undefined;
  let accepted: { readonly text: string; readonly connection: number } | undefined;
  let connection = 0;

  const send = createCoalescedRun(async () => {
    const text = written;
    const current = connection;
    if (text === undefined || (accepted?.text === text && accepted.connection === current)) return;
    const account = JSON.parse(text);
    const result = await tools.call(accountTools.schedule_account, { account });
    if (!result.ok) throw result.cause ?? new Error(result.error.message);
    accepted = { text, connection: current };
  }, report);

  listen((change) => {
    if (change) return;
    connection += 1;
    void send();
  });

  return async (account) => {
    const text = JSON.stringify(
      account && { user_id: account.user_id, organization_id: account.organization_id },
    );
    if (text !== written) {
      written = text;
      await writePrivateFile(file, text).catch(report);
    }
    const sent = send();
    if (account) await sent;
  };
}
