import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@mivo/node/replace-file";
import { parseOwnerScopedKey } from "@mivo/shared/records/owner-scope";
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import type { Database } from "better-sqlite3";
import { z } from "zod";
import type { Records } from "../records/records";

const PolicyAccountSchema = z.object({
  /** The key of the account's settings record. */
  scope: z.string().max(256),
  /** Whether the account could not be confirmed, so that the stored one counts. */
  offline: z.boolean(),
});
type PolicyAccount = z.infer<typeof PolicyAccountSchema>;

/** What coworkers may do on this computer, as the settings and chats of the signed-in person say. */
export interface MachinePolicy {
  /** Takes another person's settings for the ones that count, also after a restart. */
  setAccount(account: PolicyAccount | null): void;
  isKnown(): boolean;
  /** To act without asking, the person must have allowed that once: in general, or in one chat. */
  modeHere(wanted: SessionMode): SessionMode;
}

export function createMachinePolicy(directory: string, database: Database, records: Records): MachinePolicy {
  const file = join(directory, "machine-policy.json");
  let account = readAccount(file);
  const selectConfirmedChat = database.prepare<[string, string], unknown>(
    `SELECT 1 FROM app_records WHERE collection = 'chats' AND value_json IS NOT NULL
       AND value_json ->> '$.yolo_confirmed' = 1
       AND value_json ->> '$.organization_id' = ? AND value_json ->> '$.user_id' = ? LIMIT 1`,
  );
  return {
    setAccount(next) {
      account = next;
      if (next === null) rmSync(file, { force: true });
      else replaceFileSync(file, JSON.stringify(next), { mode: 0o600 });
    },
    isKnown: () => account !== null,
    modeHere(wanted) {
      if (wanted !== "yolo") return wanted;
      const owner = account && parseOwnerScopedKey("settings", account.scope);
      if (!account || !owner) return "auto";
      const isAllowed =
        records.settings(account.scope)?.default_mode === "yolo" ||
        selectConfirmedChat.get(owner[0], owner[1]) !== undefined;
      return isAllowed ? "yolo" : "auto";
    },
  };
}

function readAccount(file: string): PolicyAccount | null {
  try {
    return PolicyAccountSchema.safeParse(JSON.parse(readFileSync(file, "utf8"))).data ?? null;
  } catch {
    return null;
  }
}
