import type { HarnessUsagePage, HarnessUsageStatus, HarnessUsageWindow } from "@mivo/shared/engines/usage";
import type { EngineId } from "@mivo/shared/records/product-fields";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { harnessAccountTools } from "@mivo/shared/runtime/protocol/tools/harness-accounts";
import { listHarnesses } from "../apps/harness-list";

// How much of a person's plan with an AI app is left. The app tells it for windows of time that begin anew.

export interface UsageWindow {
  readonly id: string;
  readonly kind: "fiveHour" | "weekly" | "otherWindow" | "modelLimit";
  /** Null: the app does not tell. From 0 to 1 otherwise. */
  readonly remaining: number | null;
  readonly resetsAt: number | null;
  /** Absent for the place of a window that the app did not report. */
  readonly source?: HarnessUsageWindow["source"];
  readonly observedAt?: number | null;
  readonly model?: string;
}

export interface ReportedUsage {
  readonly status: "reported";
  readonly checkedAt: number | null;
  /** Asking again may tell more. */
  readonly canRefresh: boolean;
  readonly stale: boolean;
  readonly partial: boolean;
  readonly windows: readonly UsageWindow[];
}

export type Usage = { readonly status: "signedOut" | "unavailable" | "error" } | ReportedUsage;

/** `refresh` has the app looked at anew first. */
export type UsageReader = (signal: AbortSignal, refresh: boolean) => Promise<Usage>;

const USAGE_MAX_PAGES = 20;
/** How long a reading counts for something when the next one fails. */
const USAGE_STALE_MS = 30 * 60_000;

const USAGE_WINDOW_KINDS = { five_hour: "fiveHour", weekly: "weekly", unlabelled: "otherWindow" } as const;

const toUsageWindow = (window: HarnessUsageWindow, position: number): UsageWindow => ({
  id: `${window.source}:${position}`,
  kind: window.model === null ? USAGE_WINDOW_KINDS[window.kind] : "modelLimit",
  source: window.source,
  ...(window.model !== null && { model: window.model }),
  observedAt: window.observed_at,
  resetsAt: window.resets_at,
  remaining: window.used_percent === null ? null : (100 - window.used_percent) / 100,
});

interface UsagePages {
  readonly statuses: readonly HarnessUsageStatus[];
  readonly windows: readonly HarnessUsageWindow[];
}

/** "changed": there is a newer reading than the one that these pages are of. */
async function readUsagePages(
  readPage: (cursor: string | null) => Promise<HarnessUsagePage | null>,
): Promise<UsagePages | "changed" | null> {
  const statuses: HarnessUsageStatus[] = [];
  const windows: HarnessUsageWindow[] = [];
  let cursor: string | null = null;
  for (let count = 0; count < USAGE_MAX_PAGES; count += 1) {
    const page: HarnessUsagePage | null = await readPage(cursor);
    if (!page) return null;
    const isEmpty = page.windows === undefined && page.next_cursor === undefined;
    if (page.outcome === "snapshot_changed") return isEmpty ? "changed" : null;
    if (page.windows === undefined || page.next_cursor === undefined) return null;
    statuses.push(page.status);
    windows.push(...page.windows);
    cursor = page.next_cursor;
    if (cursor === null) return { statuses, windows };
  }
  return null;
}

function usageOf({ statuses, windows }: UsagePages): Usage {
  const isUnavailable = (...reasons: readonly HarnessUsageStatus["unavailable"][]) =>
    statuses.some(({ unavailable }) => reasons.includes(unavailable));
  if (isUnavailable("signed_out")) return { status: "signedOut" };
  const canRefresh = !isUnavailable("unsupported", "disabled", "not_installed");
  if (canRefresh && isUnavailable("pending")) return { status: "error" };
  if (windows.length === 0)
    return { status: canRefresh && isUnavailable("not_reported") ? "error" : "unavailable" };
  return {
    status: "reported",
    checkedAt: statuses[0]?.reported_at ?? null,
    canRefresh,
    stale:
      statuses.some(({ freshness }) => freshness === "stale") || windows.some((each) => each.reset_elapsed),
    partial: statuses.some(({ coverage, unavailable }) => coverage !== "complete" || unavailable !== null),
    windows: windows.map(toUsageWindow),
  };
}

export function createUsageReader(client: RuntimeCaller, engine: EngineId): UsageReader {
  return async (signal, refresh) => {
    if (refresh && !(await listHarnesses(client, true, engine, signal)).ok) return { status: "error" };
    const read = () =>
      readUsagePages(async (cursor) => {
        const args = { harness: engine, ...(cursor !== null && { cursor }) };
        const answer = await client.call(harnessAccountTools.app_harness_usage, args, { signal });
        return answer.ok ? answer.data : null;
      });
    const first = await read();
    const pages = first === "changed" ? await read() : first;
    return pages === null || pages === "changed" ? { status: "error" } : usageOf(pages);
  };
}

/** A reading that failed takes nothing away from one that was made lately. */
export function keepRecentUsage(next: Usage, known: Usage | null, now = Date.now()): Usage {
  const isKept =
    next.status === "error" &&
    known?.status === "reported" &&
    known.checkedAt !== null &&
    now - known.checkedAt < USAGE_STALE_MS;
  return isKept ? { ...known, stale: true } : next;
}

const emptyWindow = (kind: "fiveHour" | "weekly"): UsageWindow => ({
  id: kind,
  kind,
  remaining: null,
  resetsAt: null,
});
/** What every plan of some apps has, shown until the app tells more. */
export const DEFAULT_USAGE_WINDOWS: readonly UsageWindow[] = [emptyWindow("fiveHour"), emptyWindow("weekly")];

/** Puts the windows of such a plan first, also one that was not reported. */
export function withUsageWindows(windows: readonly UsageWindow[], hasPlan: boolean): readonly UsageWindow[] {
  const isOfPlan = ({ kind }: UsageWindow) => kind === "fiveHour" || kind === "weekly";
  if (!hasPlan || !windows.some(isOfPlan)) return windows;
  const ofPlan = DEFAULT_USAGE_WINDOWS.map(
    (empty) => windows.find(({ kind }) => kind === empty.kind) ?? empty,
  );
  return [...ofPlan, ...windows.filter((window) => !isOfPlan(window))];
}
