import { z } from "zod";
import { DEVICE_REGION_ID } from "./device-region";
import type { Table } from "./tables";

/** The account that a record belongs to. */
export type RecordOwner = { readonly user_id: string; readonly organization_id: string };

/** The one id under which the application knows its settings and its first-run record. */
export const LOCAL_RECORD_ID = "local";

/** Whether each account has records of its own in this collection, on a Runtime that several share. */
export function isOwnerScopedTable(collection: Table): collection is "settings" | "first_run" {
  return collection === "settings" || collection === "first_run";
}

/** The id under which the Runtime stores the record. */
export function ownerScopedKey(collection: Table, id: string, owner: RecordOwner): string {
  return isOwnerScopedTable(collection) ? JSON.stringify([owner.organization_id, owner.user_id, id]) : id;
}

/** How the Runtime names an account: by the key of its settings. */
export const appScopeOf = (account: RecordOwner): string =>
  ownerScopedKey("settings", LOCAL_RECORD_ID, account);

/** The account for which the record's coworker works; undefined while nobody owns the record. */
export const appScopeOfRecord = ({ organization_id, user_id }: ValueOwner): string | undefined =>
  organization_id && user_id ? appScopeOf({ organization_id, user_id }) : undefined;

const OwnerScopedKeySchema = z.tuple([z.string().min(1), z.string().min(1), z.literal(LOCAL_RECORD_ID)]);
type OwnerScopedKey = z.infer<typeof OwnerScopedKeySchema>;

/** The organization, user and id in a stored key; null for every other key. */
export function parseOwnerScopedKey(collection: Table, key: string): OwnerScopedKey | null {
  if (!isOwnerScopedTable(collection) || !key.startsWith("[")) return null;
  try {
    return OwnerScopedKeySchema.safeParse(JSON.parse(key)).data ?? null;
  } catch {
    return null;
  }
}

/** The id that the application uses for a stored key. */
export function normalizeRecordId(collection: Table, key: string): string {
  return parseOwnerScopedKey(collection, key) ? LOCAL_RECORD_ID : key;
}

export function recordOwner({ user_id, organization_id }: RecordOwner): RecordOwner {
  return { user_id, organization_id };
}

const ValueOwnerSchema = z.object({
  user_id: z.string().nullable().default(null),
  organization_id: z.string().nullable().default(null),
});
type ValueOwner = z.infer<typeof ValueOwnerSchema>;

/** The owner that a stored value names, in whole or in part; null for a value that cannot have one. */
export function valueOwner(value: unknown): ValueOwner | null {
  return ValueOwnerSchema.safeParse(value).data ?? null;
}

export function isOwnedBy(value: unknown, owner: RecordOwner): boolean {
  const found = valueOwner(value);
  return found?.user_id === owner.user_id && found.organization_id === owner.organization_id;
}

/** Whether the record waits for its first owner. The device's region belongs to no account and never does. */
export function isUnownedRecord(collection: Table, id: string, value: unknown): boolean {
  if (collection === "settings" && id === DEVICE_REGION_ID) return false;
  const found = valueOwner(value);
  return found?.user_id === null && found.organization_id === null;
}
