import { type HardLimit, HardLimitSchema } from "@mivo/shared/records/hard-limit";
import type { Table } from "@mivo/shared/records/tables";
import { createRecordsTools } from "@mivo/shared/records/tools";
import { recordLimitFileRebuilt } from "@mivo/shared/report/refusals";
import { isOpenSessionState } from "@mivo/shared/runtime/protocol/enums";
import { waitUntil } from "@mivo/shared/values/wait-until";
import { currentRuntime, onRuntimeChange } from "../stores/current-runtime";
import { onAppDataReset } from "../stores/lifecycle";
import { subscribeLoadedTables, tablesLoaded } from "../stores/loaded";
import {
  findHardLimit,
  getHardLimits,
  type RecordRow,
  recordsErrorStore,
  subscribeHardLimits,
} from "../stores/records";
import { findSession } from "../stores/sessions";
import { sendTelemetry } from "../telemetry/send";
import type { LimitScope } from "./links";
import { limitAppliesTo } from "./records";

// The Runtime works out what a limit means as soon as one is written. The page waits for that, and asks for it anew.

export type LimitRecord = RecordRow<"hard_limits">;

/** How long whoever needs a limit waits until it is ready. */
export const LIMIT_WAIT_MS = 120_000;
/** After that the Runtime has given up an attempt, whatever the record says. */
const COMPILE_FRESH_MS = 240_000;

export const limitsOf = (
  { coworkerId, projectId }: LimitScope,
  limits: readonly LimitRecord[] = getHardLimits(),
): readonly LimitRecord[] => limits.filter(({ value }) => limitAppliesTo(value, coworkerId, projectId));

export const uncompiledLimits = (scope: LimitScope, limits?: readonly LimitRecord[]) =>
  limitsOf(scope, limits).filter(({ value }) => value.policy === null);

export type LimitCompileState = "waiting" | "failed" | null;

/** How far the limits of a place are; null once they are all worked out. */
export function limitCompileState(scope: LimitScope, limits?: readonly LimitRecord[]): LimitCompileState {
  const missing = uncompiledLimits(scope, limits);
  if (missing.length === 0) return null;
  return missing.some(({ value }) => value.compile?.state === "failed") ? "failed" : "waiting";
}

/** What says which limits there are, and for whom. */
const NEEDED: readonly Table[] = ["hard_limits", "coworkers", "threads"];

/** Waits until the person's limits have been read; false where they cannot be. */
export function limitsLoaded(signal?: AbortSignal): Promise<boolean> {
  return waitUntil({
    decide() {
      if (tablesLoaded(NEEDED)) return true;
      const code = recordsErrorStore.getSnapshot()?.code;
      return currentRuntime() === null || code === "invalid" || code === "outdated" ? false : undefined;
    },
    sources: [subscribeLoadedTables, recordsErrorStore.subscribe, onRuntimeChange],
    otherwise: false,
    signal,
  });
}

function isCompileUnderway({ compile }: HardLimit): boolean {
  if (compile?.state !== "working" || Date.now() - compile.at > COMPILE_FRESH_MS) return false;
  const session = compile.session_id === undefined ? undefined : findSession(compile.session_id);
  return !session || isOpenSessionState(session.state);
}

/**
 * Has the Runtime work out the limit once more, unless it is at it. With an owner also where that was done before:
 * the result then stands in this coworker's folder. False where it could not be asked.
 */
export async function refreshHardLimitRecord(
  { id, value: seen }: LimitRecord,
  owner?: string,
): Promise<boolean> {
  const client = currentRuntime();
  if (!client) return false;
  const tools = createRecordsTools(client);
  const read = await tools.get("hard_limits", id);
  if (!read.ok) return false;
  if (read.data.version === 0) return true;
  const stored = HardLimitSchema.safeParse(read.data.value).data;
  if (stored?.user_id !== seen.user_id || stored.organization_id !== seen.organization_id) return false;
  const { policy, compile = null } = stored;
  const isWaiting = policy === null && compile === null;
  if (isWaiting || isCompileUnderway(stored) || compile?.key !== seen.compile?.key) return true;
  // It may have become ready since the caller looked: to begin anew would only take it out of force.
  if (policy !== null && (owner === undefined || seen.policy === null)) return true;
  const again = {
    ...stored,
    compile: null,
    ...(owner !== undefined && { policy: null, compile_rebuild_owner: owner }),
  };
  const written = await tools.put("hard_limits", id, again, { if_version: read.data.version });
  // Whoever was quicker has changed the limit, which has it worked out too.
  return written.ok || written.error.code === "record_version_conflict";
}

/** The limit with its policy; null where none came. */
type CompiledLimit = LimitRecord | "removed" | null;

/** Waits until the limit has a policy, which must be a newer one than `previous` had. */
export function waitForLimitPolicy(
  id: string,
  { ms = LIMIT_WAIT_MS, previous, signal }: WaitForPolicy = {},
): Promise<CompiledLimit> {
  const before = previous?.value;
  let isReset = false;
  return waitUntil<CompiledLimit>({
    decide() {
      if (isReset) return null;
      const limit = findHardLimit(id);
      // An empty cache says nothing before the limits were read.
      if (!limit) return tablesLoaded(["hard_limits"]) ? "removed" : undefined;
      const { policy, compile } = limit.value;
      const isNews = compile?.key !== before?.compile?.key;
      if (policy !== null && (isNews || !before?.policy)) return limit;
      return compile?.state === "failed" && (isNews || before?.compile?.state !== "failed")
        ? null
        : undefined;
    },
    sources: [
      subscribeHardLimits,
      (check) =>
        onAppDataReset(() => {
          isReset = true;
          check();
        }),
    ],
    otherwise: null,
    signal,
    ms,
  });
}

interface WaitForPolicy {
  readonly ms?: number;
  readonly previous?: LimitRecord;
  readonly signal?: AbortSignal | undefined;
}

const compilingLimits = new Map<string, Promise<CompiledLimit>>();

/** Has the limit worked out, in the name of this coworker. Whoever asks meanwhile gets the same answer. */
export function compileLimit(limit: LimitRecord, owner: string): Promise<CompiledLimit> {
  const known = compilingLimits.get(limit.id);
  if (known) return known;
  const attempt = rebuildLimitPolicy(limit, owner).finally(() => compilingLimits.delete(limit.id));
  compilingLimits.set(limit.id, attempt);
  return attempt;
}

async function rebuildLimitPolicy(limit: LimitRecord, owner: string): Promise<CompiledLimit> {
  if (!(await refreshHardLimitRecord(limit, owner))) return null;
  const compiled = await waitForLimitPolicy(limit.id, { previous: limit });
  if (compiled !== null) {
    if (compiled !== "removed") recordLimitFileRebuilt();
    return compiled;
  }
  const now = findHardLimit(limit.id);
  // The Runtime has told of its own failures.
  if (now?.value.compile?.state !== "failed")
    void sendTelemetry({ type: "limits_compile_failed", code: "timeout" });
  return null;
}
