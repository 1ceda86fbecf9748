import { LOCAL_RECORD_ID } from "@mivo/shared/records/owner-scope";
import type { OwnerRecordStore } from "@mivo/shared/records/owner-store";
import type { RecordListener } from "../runtime/records-runtime";

interface FirstRun {
  /** Whether the person has come through the first run; fails when that was never read and the Runtime does not say. */
  isDone(): Promise<boolean>;
  /** Somebody else is signed in from now on. */
  forget(): void;
  /** For every change of a record. */
  readonly follow: RecordListener;
}

/** Knows of the first run also while the Runtime hangs or starts again: what was once done stays done. */
export function followFirstRun({ get }: Pick<OwnerRecordStore, "get">): FirstRun {
  let isKnownDone = false;
  let person = {};

  const isDone = async () => {
    if (isKnownDone) return true;
    const asked = person;
    const result = await get("first_run", LOCAL_RECORD_ID);
    if (!result.ok) throw new Error("The first-run record could not be read");
    const record = result.records.at(-1);
    const done = record?.table === "first_run" && record.value.step === "done";
    if (asked === person) isKnownDone = done;
    return done;
  };

  return {
    isDone,
    forget() {
      person = {};
      isKnownDone = false;
    },
    follow(change) {
      // Whoever needs the answer hears of a failure.
      if (!change || change.table === "first_run") isDone().catch(() => {});
    },
  };
}
