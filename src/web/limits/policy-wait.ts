import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { untilAborted } from "@mivo/shared/values/until-aborted";
import { waitUntil } from "@mivo/shared/values/wait-until";
import { currentRuntime, onRuntimeChange } from "../stores/current-runtime";
import { onAppDataReset } from "../stores/lifecycle";
import { onRecordsToolsChange, ownerRecordStore, recordsOwner } from "../stores/record-session";

/** How long an undo waits for a lost connection. */
const ROLLBACK_WAIT_MS = 30_000;

/** One change of limits on its way to the running chats. It ends with the account or connection that it began with. */
export interface LimitPolicyWait {
  readonly client: RuntimeCaller | null;
  readonly signal: AbortSignal;
  /** The context in which the change is undone, over a lost connection too; null for what is another account's now. */
  openRollback(): Promise<LimitPolicyWait | null>;
  close(): void;
}

async function isAnswered(): Promise<boolean> {
  const read = await ownerRecordStore()?.get("settings", LOCAL_RECORD_ID);
  return read !== undefined && (read.ok || read.error !== "runtime_unreachable");
}

export function openLimitPolicyWait(): LimitPolicyWait {
  const client = currentRuntime();
  const records = ownerRecordStore();
  const owner = recordsOwner();
  const ended = new AbortController();
  let isOver = false;
  const close = () => {
    isOver = true;
    for (const end of ends) end();
    ended.abort();
  };
  const follow = () => {
    if (currentRuntime() !== client || ownerRecordStore() !== records) ended.abort();
  };
  const ends = [onAppDataReset(close), onRecordsToolsChange(follow), onRuntimeChange(follow)];

  const isOwners = () => !isOver && recordsOwner() === owner;
  return {
    client,
    signal: ended.signal,
    async openRollback() {
      const tooLate = AbortSignal.timeout(ROLLBACK_WAIT_MS);
      for (;;) {
        const isConnected = await waitUntil({
          decide: () => (isOwners() ? (ownerRecordStore() && currentRuntime() ? true : undefined) : false),
          sources: [onRecordsToolsChange, onRuntimeChange, onAppDataReset],
          otherwise: false,
          signal: tooLate,
        });
        if (!isConnected || !isOwners()) return null;
        const next = openLimitPolicyWait();
        if (await isAnswered()) return next;
        // What failed may be the first sign that the Runtime is gone; the page is about to notice.
        await untilAborted(new Promise(() => {}), AbortSignal.any([next.signal, tooLate]));
        next.close();
      }
    },
    close,
  };
}
