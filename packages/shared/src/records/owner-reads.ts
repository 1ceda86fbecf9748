import type { RuntimeCallFailure } from "../runtime/calling/call";
import type { StoredRecord } from "../runtime/protocol/tools/records";
import {
  isOwnedBy,
  isUnownedRecord,
  normalizeRecordId,
  ownerScopedKey,
  type RecordOwner,
} from "./owner-scope";
import type { CachedRecord } from "./record-meta";
import type { Table } from "./tables";
import type { RecordsTools } from "./tools";
import { promotedValue, validateRecord } from "./validate";

type ReadResult =
  | {
      readonly ok: true;
      readonly records: readonly CachedRecord[];
      /** Of the one record that was asked for. */
      readonly version?: number;
      /** How many of a list this version cannot read. */
      readonly unreadable?: number;
    }
  | {
      readonly ok: false;
      readonly error: "runtime_unreachable" | "invalid";
      readonly diagnostic: string | undefined;
    };

/** What a read goes by, taken when it begins. */
interface ReadContext {
  readonly owner: RecordOwner | null;
  /** Whether the owner is still the one of the beginning. */
  selected(): boolean;
  /** Whether the record has not been dropped since the beginning. */
  live(collection: Table, storageId: string): boolean;
  /** Whether rows of earlier versions may still be written back. */
  canPromote(): boolean;
}

const LEGACY_REWRITE_LIMIT = 4;
const NOTHING: ReadResult = { ok: true, records: [] };

const readFailure = ({ error, diagnostic }: RuntimeCallFailure): ReadResult => ({
  ok: false,
  error: error.code === "runtime_unreachable" ? "runtime_unreachable" : "invalid",
  diagnostic,
});

/** Reads the owner's records. `deliver` checks a stored row and gives what the caches show of it. */
export function createOwnerReads(
  tools: RecordsTools,
  beginRead: () => ReadContext,
  deliver: (collection: Table, row: StoredRecord) => CachedRecord | null,
) {
  const rewriteInTurn = limitConcurrency(LEGACY_REWRITE_LIMIT);

  /** Lifts a row of an earlier version to today's shape. It still waits for an owner, so no read shows it. */
  async function rewriteLegacy(collection: Table, row: StoredRecord, { canPromote }: ReadContext) {
    if (row.version === 0 || !canPromote()) return;
    const record = validateRecord(collection, normalizeRecordId(collection, row.id), row.value);
    if (record)
      await tools.put(collection, row.id, promotedValue(record, row.value), { if_version: row.version });
  }

  async function get(collection: Table, id: string): Promise<ReadResult> {
    const context = beginRead();
    if (!context.owner) return NOTHING;
    const storageId = ownerScopedKey(collection, id, context.owner);
    const result = await tools.get(collection, storageId);
    if (!context.live(collection, storageId)) return NOTHING;
    if (!result.ok) return readFailure(result);
    if (result.data.version === 0) return NOTHING;
    const row = { ...result.data, id: storageId };
    if (isLegacy(collection, row)) {
      await rewriteInTurn(() => rewriteLegacy(collection, row, context));
      return NOTHING;
    }
    const record = isOwnedBy(row.value, context.owner) && deliver(collection, row);
    return record ? { ok: true, records: [record], version: row.version } : NOTHING;
  }

  /** The list may be older than the row, so the row is read again first. */
  async function rewriteListed(collection: Table, id: string, context: ReadContext) {
    const result = await tools.get(collection, id);
    if (!result.ok || !context.live(collection, id)) return;
    const row = { ...result.data, id };
    if (isLegacy(collection, row)) await rewriteLegacy(collection, row, context);
  }

  async function list(collection: Table): Promise<ReadResult> {
    const context = beginRead();
    const { owner } = context;
    if (!owner) return NOTHING;
    const result = await tools.list(collection);
    if (!context.selected()) return NOTHING;
    if (!result.ok) return readFailure(result);
    const rows = result.data.filter(({ id }) => context.live(collection, id));
    const own = rows.filter((row) => !isLegacy(collection, row) && isOwnedBy(row.value, owner));
    const records = own.flatMap((row) => deliver(collection, row) ?? []);
    const legacy = rows.filter((row) => isLegacy(collection, row));
    await Promise.all(legacy.map(({ id }) => rewriteInTurn(() => rewriteListed(collection, id, context))));
    if (!context.selected()) return NOTHING;
    return { ok: true, records, unreadable: own.length - records.length };
  }

  return { get, list };
}

function isLegacy(collection: Table, { id, value }: Pick<StoredRecord, "id" | "value">): boolean {
  const isFirstVersion =
    typeof value === "object" && value !== null && "version" in value && value.version === 0;
  return isFirstVersion && isUnownedRecord(collection, id, value);
}

/** Runs so many jobs at once; the others wait in the order in which they came. */
function limitConcurrency(limit: number) {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (job: () => Promise<void>): Promise<void> => {
    if (running >= limit) await new Promise<void>((resolve) => waiting.push(resolve));
    else running += 1;
    try {
      await job();
    } finally {
      // The place goes straight to the next in line.
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
