import type { RecordConflict } from "../report/contract";
import { reportHandledError } from "../report/handled";
import { OFFLINE_CODES, type RuntimeErrorData } from "../runtime/protocol/errors";
import type { Table } from "./tables";

/** How a change of a record ended that others had got ahead of. */
export type ConflictExit = NonNullable<RecordConflict["exit"]>;

/** A change that ended because the Runtime went away is no fault. */
function reportRecordConflict(
  site: string,
  error: unknown,
  recordConflict: RecordConflict,
  endedBy: RuntimeErrorData | undefined,
): void {
  if (endedBy && OFFLINE_CODES.has(endedBy.code)) return;
  reportHandledError(error, {
    site,
    code: "record_version_conflict",
    failure: { kind: "runtime", runtimeCode: "record_version_conflict" },
    recordConflict,
  });
}

/**
 * Remembers the last time that others were faster while a record was to be changed, and reports it if the change
 * fails in the end.
 */
export function trackConflict(site: string, collection: Table, operation: RecordConflict["operation"]) {
  let last: { readonly cause: unknown; readonly expected: number; current: number | null } | null = null;
  return {
    happened: () => last !== null,
    note(cause: unknown, expected: number, current: number | null): void {
      last = { cause, expected, current };
    },
    /** Told of the version that was read since. */
    found(version: number): void {
      if (last) last.current = version;
    },
    /** `report` is that of the call with which it ended, where there is one. */
    report(
      exit: ConflictExit,
      endedBy?: RuntimeErrorData,
      report?: (conflict: RecordConflict) => void,
    ): void {
      if (!last) return;
      const recordConflict: RecordConflict = {
        collection,
        operation,
        expected_version: last.expected,
        current_version: last.current,
        outcome: exit === "exhausted" || exit === "binding-conflict" ? exit : "failed",
        exit,
      };
      if (report) report(recordConflict);
      else reportRecordConflict(site, last.cause, recordConflict, endedBy);
    },
  };
}
