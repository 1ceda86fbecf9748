import type { RuntimeCaller, RuntimeCallFailure } from "../runtime/calling/call";
import type { StoredRecord } from "../runtime/protocol/tools/records";

/** A record of any collection; a removed one has the value null. */
export interface RecordRow extends Omit<StoredRecord, "value"> {
  readonly collection: string;
  readonly value: unknown;
}

/** All records of the Runtime as one page keeps them, so that listing a collection asks nobody. */
export interface LocalRecordsCopy {
  /** Settles when everything written so far has been stored. */
  ready(): Promise<void>;
  /** Why the copy may be out of date. */
  failure(): RuntimeCallFailure | null;
  list(collection: string): readonly StoredRecord[];
  /** 0 for a record that it does not hold or knows to be gone. */
  versionOf(collection: string, id: string): number;
  /** Takes over what was just read or written. */
  record(row: RecordRow): void;
}

const copies = new WeakMap<RuntimeCaller, LocalRecordsCopy>();

/** From now on the records tools of this caller list from the copy. */
export function attachLocalCopy(caller: RuntimeCaller, copy: LocalRecordsCopy): void {
  copies.set(caller, copy);
}

export const localCopyOf = (caller: RuntimeCaller): LocalRecordsCopy | undefined => copies.get(caller);
