import type { Coworker } from "@mivo/shared/records/coworker";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";
import { currentRuntime } from "../stores/current-runtime";
import { onAppDataReset } from "../stores/lifecycle";
import { findCoworker } from "../stores/records";

// Where coworkers keep what is theirs.

/** What is known of a coworker's folder, for as long as the connection stays the same. */
interface KnownFolder {
  readonly client: RuntimeCaller;
  /** Where there was no folder, there may be one once the record has changed. */
  readonly record: Coworker | undefined;
  /** Null until the Runtime has answered, and where it knows none. */
  folder: string | null;
  isAsked: boolean;
}

const folders = new Map<string, KnownFolder>();
onAppDataReset(() => folders.clear());

function knownFolder(coworkerId: string, client: RuntimeCaller): KnownFolder {
  const record = findCoworker(coworkerId)?.value;
  const known = folders.get(coworkerId);
  if (known?.client === client && (known.folder !== null || known.record === record)) return known;
  const next = { client, record, folder: null, isAsked: false };
  folders.set(coworkerId, next);
  return next;
}

const revision = createExternalStore(0);
/** Changes whenever a coworker's folder became known. */
export const useFolderCacheRevision = (): number => useStore(revision);

function learn(known: KnownFolder, folder: string): void {
  if (known.folder === folder) return;
  known.folder = folder;
  revision.set(revision.getSnapshot() + 1);
}

/** The coworker's folder if it is known; asks for it otherwise. */
export function cachedCoworkerFolder(coworkerId: string): string | null {
  const client = currentRuntime();
  if (!client) return null;
  const known = knownFolder(coworkerId, client);
  if (!known.isAsked && known.folder === null) {
    known.isAsked = true;
    const { resolve_coworker_folder } = folderTools;
    const args = { coworker_id: coworkerId };
    void client
      .call(resolve_coworker_folder, args)
      .then((answer) => answer.ok && learn(known, answer.data.folder));
  }
  return known.folder;
}
