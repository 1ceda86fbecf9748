import { type RecordOwner, recordOwner } from "@mivo/shared/records/owner-scope";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { accountTools } from "@mivo/shared/runtime/protocol/tools/account";
import { createCoalescedRun } from "@mivo/shared/values/serial-queue";
import { reportTo } from "../process/errors";

// The Runtime keeps whose account is used on this computer, for all that work with it.

const { local_account } = accountTools;

interface LocalAccountClient {
  /** Tells the Runtime whose account it is from now on. */
  select(account: RecordOwner | null): void;
  /** Tells it again, after a new connection. */
  refresh(): void;
  /** Done once the Runtime has heard of the last selection. */
  settled(): Promise<void>;
  /** The folders that the account may open, or work in; none when the Runtime cannot say. */
  folders(projection: "open" | "work"): Promise<readonly string[]>;
}

export function createLocalAccountClient(tools: RuntimeCaller): LocalAccountClient {
  /** A new object for each selection, so that an answer to an older one is known as such. */
  let selection: { readonly account: RecordOwner | null } | undefined;
  let synced: Promise<void> = Promise.resolve();

  const sync = createCoalescedRun(async () => {
    const current = selection;
    if (!current) return;
    const read = await tools.call(local_account, { action: { kind: "read" } });
    if (!read.ok || !("version" in read.data.result) || selection !== current) return;
    const { version } = read.data.result;
    await tools.call(local_account, {
      action: { kind: "select", account: current.account, if_version: version },
    });
  }, reportTo("main.account.request"));
  const refresh = () => {
    synced = sync();
  };

  return {
    select(account) {
      selection = { account: account && recordOwner(account) };
      refresh();
    },
    refresh,
    settled: () => synced,
    async folders(projection) {
      const current = selection;
      await synced;
      if (!current?.account || selection !== current) return [];
      const action = { kind: "folders", account: current.account, projection } as const;
      const answer = await tools.call(local_account, { action });
      if (!answer.ok || !("folders" in answer.data.result) || selection !== current) return [];
      return answer.data.result.folders;
    },
  };
}
