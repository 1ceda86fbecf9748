import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import { createOwnerRecordStore, type OwnerRecordStore } from "@mivo/shared/records/owner-store";
import { createRecordsTools } from "@mivo/shared/records/tools";
import { createNetworkFolderCheck } from "../folders/network-check";
import { waitWithTimeout } from "../process/runner";
import type { RecordsRuntime } from "../runtime/records-runtime";
import { followFirstRun } from "./first-run";
import { createLocalAccountClient } from "./local-account";

/** As soon as the Runtime does hear of it, the page reads everything anew. */
const HEARD_LIMIT_MS = 3000;

/** What the main process reads in the name of the signed-in person. */
export interface AccountRecords extends Pick<OwnerRecordStore, "get" | "list"> {
  /** Whether a folder lies on another computer. */
  networkFolder(path: string): Promise<boolean>;
  /** The folders that the person's projects and coworkers work in. */
  openableFolders(): Promise<readonly string[]>;
  /** Whether the person has come through the first run; fails when nobody knows. */
  isFirstRunDone(): Promise<boolean>;
}

interface RootsDatabase {
  readonly database: AccountRecords;
  /** Whose records they are, once the Runtime has heard of it, too. */
  owner(): Promise<RecordOwner | null>;
  /** True when it is another account than before. */
  select(account: RecordOwner | null): boolean;
  /** Done once the Runtime has heard of the last selection, or will not for now. */
  heard(): Promise<unknown>;
}

/** Opens the records of whoever is signed in, and keeps the Runtime told who that is. */
export function openRootsDatabase(
  { tools, listen }: Pick<RecordsRuntime, "tools" | "listen">,
  /** Somebody whose records they were is not signed in any more. */
  left: () => void,
): RootsDatabase {
  // Rows of earlier versions are the page's to write back.
  const records = createOwnerRecordStore(createRecordsTools(tools), null, () => null);
  const localAccount = createLocalAccountClient(tools);
  const firstRun = followFirstRun(records);
  listen((change) => {
    if (!change) localAccount.refresh();
    firstRun.follow(change);
  });
  return {
    database: {
      get: records.get,
      list: records.list,
      networkFolder: createNetworkFolderCheck(tools),
      openableFolders: () => localAccount.folders("open"),
      isFirstRunDone: firstRun.isDone,
    },
    async owner() {
      await localAccount.settled();
      return records.owner();
    },
    heard: () => waitWithTimeout(localAccount.settled(), HEARD_LIMIT_MS),
    select(account) {
      const owner = records.owner();
      const isSame =
        account !== null &&
        owner?.user_id === account.user_id &&
        owner.organization_id === account.organization_id;
      if (isSame) return false;
      if (owner) left();
      records.select(account);
      localAccount.select(account);
      firstRun.forget();
      if (account) void localAccount.settled().then(() => firstRun.follow(null));
      return account !== null;
    },
  };
}
