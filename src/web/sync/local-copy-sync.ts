import type { MivoBridge } from "@mivo/shared/bridge/members";
import { attachLocalCopy, localCopyOf, type RecordRow } from "@mivo/shared/records/local-copy";
import { isOwnedBy, normalizeRecordId } from "@mivo/shared/records/owner-scope";
import { withRecordMeta } from "@mivo/shared/records/record-meta";
import { TABLES, type Table } from "@mivo/shared/records/tables";
import { validateStored } from "@mivo/shared/records/validate";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { useStore } from "../hooks/use-store";
import { markTableLoaded } from "../stores/loaded";
import { announceRecordChange, recordsOwner, setRecordsTools } from "../stores/record-session";
import { announceEarlyRows } from "../stores/record-tables";
import { replaceCollection } from "../stores/records";
import { liveRecordsShown, savedRecordsShownStore } from "../stores/saved-records";
import { clearHistorySources } from "../stores/session-history";
import { applySessionStatuses, forgetSessionsEverywhere, setSessionListError } from "../stores/sessions";
import { createRecordsSync, type SyncedChange } from "./records-sync";

type IsCurrent = () => boolean;

/** Whether records that the page saved earlier are on screen, which may be out of date. */
export const useLocalCopyPainted = (): boolean => useStore(savedRecordsShownStore);

/** Shows the account's records among these; false when there are none. */
function paintSavedRecords(rows: readonly RecordRow[]): void {
  const owner = recordsOwner();
  if (!owner) return;
  const recordsOf = (table: Table) =>
    rows.flatMap((row) => {
      if (row.collection !== table || row.value === null || !isOwnedBy(row.value, owner)) return [];
      const record = validateStored(table, normalizeRecordId(table, row.id), row.value);
      return record ? [withRecordMeta(record, row.created_at, row.version)] : [];
    });
  let hasAny = false;
  for (const table of TABLES) {
    const records = recordsOf(table);
    hasAny ||= records.length > 0;
    replaceCollection(table, records);
    markTableLoaded(table);
  }
  savedRecordsShownStore.set(hasAny);
}

/**
 * The page's whole set of records and session statuses: synced with the Runtime, and where the host keeps a copy
 * of it, shown from there until the Runtime answers. `onWipe` is told that the Runtime has another store than before.
 */
export function createLocalCopySync(bridge: MivoBridge | null, onWipe: () => void) {
  const hasBrowserCopy = bridge?.features.localCopy === true;
  const records = createRecordsSync(hasBrowserCopy ? bridge.localCopy : null, announceEarlyRows);
  const restored = records.restore();

  /** Shows the saved session statuses and, unless the Runtime has given newer ones, the saved records. */
  async function paint(isCurrent: IsCurrent, withRecords = false): Promise<boolean> {
    await restored;
    if (!isCurrent()) return false;
    if (withRecords && liveRecordsShown()) return true;
    applySessionStatuses(records.statuses());
    if (withRecords && records.hasSnapshot()) paintSavedRecords(records.rows());
    return true;
  }
  const paintSaved = (isCurrent: IsCurrent) => paint(isCurrent, true);

  function apply(tools: RuntimeCaller, change: SyncedChange, isCatchUp: boolean): void {
    if (change.isReplaced) {
      clearHistorySources();
      onWipe();
    }
    forgetSessionsEverywhere(change.deletedSessions);
    applySessionStatuses(change.sessions);
    if (isCatchUp && !change.hasNewRecords) return;
    setRecordsTools(tools);
    announceRecordChange(null);
  }

  /** Makes the records tools of this connection read from here. */
  async function prepare(
    tools: RuntimeCaller,
    isCurrent: IsCurrent,
    gate?: Promise<boolean>,
  ): Promise<boolean> {
    if (gate && !(await gate)) return false;
    if (!isCurrent()) return false;
    attachLocalCopy(tools, records);
    if (records.hasSnapshot() && !liveRecordsShown()) setRecordsTools(tools);
    return true;
  }

  return {
    hasBrowserCopy,
    paint,
    paintSaved,
    status: (status: SessionStatus) => records.status(status),
    scanSucceeded: () => records.failure() === null,
    /** Whether every status was read with the records; else only what the store itself keeps of them. */
    hasAllStatuses: () => records.failure() === null && records.hasListed(),
    restoredSyncTime: records.restoredSyncTime,

    /** Whether there is something to show while the Runtime is out of reach. */
    async hasCopy(): Promise<boolean> {
      await restored;
      return records.canBrowseSavedRecords();
    },

    canCatchUp: (tools: RuntimeCaller) => localCopyOf(tools) === records,

    /** Takes over what was missed on a connection that still works. */
    async catchUp(tools: RuntimeCaller, isCurrent: IsCurrent, signal: AbortSignal): Promise<boolean> {
      await restored;
      if (!isCurrent()) return false;
      const result = await records.sync(tools, {
        isCurrent,
        signal,
        onApplied: (change) => apply(tools, change, true),
      });
      return result.ok && isCurrent();
    },

    /**
     * Syncs over a new connection, from which all records are read from then on; false when it was superseded.
     * With a gate, the first page is fetched while that is still to be decided.
     */
    async load(
      tools: RuntimeCaller,
      isCurrent: IsCurrent,
      signal: AbortSignal,
      gate?: Promise<boolean>,
    ): Promise<boolean> {
      await restored;
      if (!isCurrent()) return false;
      const prepared = prepare(tools, isCurrent, gate);
      if (!gate && !(await prepared)) return false;
      const result = await records.sync(tools, {
        isCurrent,
        signal,
        onApplied: (change) => apply(tools, change, false),
        ...(gate && { gate: prepared }),
      });
      if (!(await prepared) || !isCurrent()) return false;
      if (!result.ok) setSessionListError(result.error);
      setRecordsTools(tools);
      return true;
    },
  };
}
export type LocalCopySync = ReturnType<typeof createLocalCopySync>;
