import type { Coworker } from "@mivo/shared/records/coworker";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { folderTools } from "@mivo/shared/runtime/protocol/tools/folders";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { useStore } from "../hooks/use-store";
import { currentRuntime } from "../stores/current-runtime";
import { onAppDataReset } from "../stores/lifecycle";
import { findCoworker } from "../stores/records";

// Where coworkers keep what is theirs.

type PreparedFolder =
  | { readonly ok: true; readonly folder: string }
  | { readonly ok: false; readonly error: "runtime_unreachable" }
  | { readonly ok: false; readonly error: "refused"; readonly step: "not_found" }
  | { readonly ok: false; readonly error: "failed"; readonly step: "create"; readonly reported: true };

/** What is known of a coworker's folder, for as long as the connection stays the same. */
interface KnownFolder {
  readonly client: RuntimeCaller;
  /** Where there was no folder, there may be one once the record has changed. */
  readonly record: Coworker | undefined;
  /** Null until the Runtime has answered, and where it knows none. */
  folder: string | null;
  isAsked: boolean;
  /** The answer to whoever needs it to be there. */
  prepared: Promise<PreparedFolder> | null;
}

const folders = new Map<string, KnownFolder>();
onAppDataReset(() => folders.clear());

function knownFolder(coworkerId: string, client: RuntimeCaller): KnownFolder {
  const record = findCoworker(coworkerId)?.value;
  const known = folders.get(coworkerId);
  if (known?.client === client && (known.folder !== null || known.record === record)) return known;
  const next = { client, record, folder: null, isAsked: false, prepared: null };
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

/** Makes sure that the coworker has its folder: once for a connection, however many chats need it. */
export function prepareCoworkerFolder(
  coworkerId: string,
  client: RuntimeCaller | null = currentRuntime(),
): Promise<PreparedFolder> {
  if (!client) return Promise.resolve({ ok: false, error: "runtime_unreachable" });
  const known = knownFolder(coworkerId, client);
  known.prepared ??= prepare(coworkerId, client).then((answer) => {
    if (answer.ok) learn(known, answer.folder);
    else known.prepared = null;
    return answer;
  });
  return known.prepared;
}

async function prepare(coworkerId: string, client: RuntimeCaller): Promise<PreparedFolder> {
  const { prepare_coworker_folder } = folderTools;
  const args = { coworker_id: coworkerId };
  const result = await client.call(prepare_coworker_folder, args);
  if (result.ok) return { ok: true, folder: result.data.folder };
  const { code } = result.error;
  if (code === "runtime_unreachable") return { ok: false, error: code };
  if (code === "forbidden") return { ok: false, error: "refused", step: "not_found" };
  return { ok: false, error: "failed", step: "create", reported: true };
}
