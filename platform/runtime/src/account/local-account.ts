import type { RecordOwner } from "@mivo/shared/records/owner-scope";
import type { Database } from "better-sqlite3";
import { findCoworkerFolder, isFolder } from "../folders/own-folders";
import { refuse } from "../refusal";

interface SelectedAccount {
  /** Rises with each change of the account: what was meant for the same one stays good. */
  readonly version: number;
  /** Whose account is used on this computer; null while nobody is signed in. */
  readonly account: RecordOwner | null;
}

/** For whoever asks often. */
export function localAccountReader(database: Database): () => SelectedAccount {
  const selected = database.prepare<[], { version: number; account_json: string }>(
    "SELECT version, account_json FROM app_local_account",
  );
  return () => {
    const row = selected.get();
    return { version: row?.version ?? 0, account: JSON.parse(row?.account_json ?? "null") };
  };
}

export const readLocalAccount = (database: Database): SelectedAccount => localAccountReader(database)();

/** Refuses with `state_version_conflict` when another selection came first. */
export function selectLocalAccount(
  database: Database,
  account: RecordOwner | null,
  if_version: number,
): SelectedAccount {
  const select = database.transaction(() => {
    const { changes } = database
      .prepare(
        // The first word on it counts, also where nobody is signed in.
        `UPDATE app_local_account SET version = version + (account_json <> @account OR version = 0),
           account_json = @account WHERE version = @if_version`,
      )
      .run({ account: JSON.stringify(account), if_version });
    const selected = readLocalAccount(database);
    if (changes === 0) {
      refuse("state_version_conflict", "Another account was selected meanwhile", {
        version: selected.version,
      });
    }
    // Whoever goes on reading from before gets everything anew: it is another person's.
    if (selected.version !== if_version)
      database.exec("UPDATE runtime_meta SET change_seq = change_seq + 1, compaction_floor = change_seq + 1");
    return selected;
  });
  return select.immediate();
}

/** The folders of an account's projects, of its chats outside projects, and of its coworkers. */
export function accountFolders(
  database: Database,
  directory: string,
  { organization_id, user_id }: RecordOwner,
): readonly string[] {
  const rows = database
    .prepare<[string, string], { collection: string; id: string; folder: string | null }>(
      `SELECT collection, id, value_json ->> '$.folder' AS folder FROM app_records
       WHERE collection IN ('projects', 'chats', 'coworkers') AND value_json IS NOT NULL
         AND value_json ->> '$.organization_id' = ? AND value_json ->> '$.user_id' = ?`,
    )
    .all(organization_id, user_id);
  const folders = rows.map(({ collection, id, folder }) => {
    if (collection !== "coworkers") return folder;
    try {
      return findCoworkerFolder(directory, id);
    } catch {
      return null;
    }
  });
  return [...new Set(folders)].filter((folder) => folder !== null && isFolder(folder)) as string[];
}
