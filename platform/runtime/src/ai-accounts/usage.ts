import { digestOf } from "@mivo/node/digest";
import type { HarnessUsagePage, HarnessUsageStatus, HarnessUsageWindow } from "@mivo/shared/engines/usage";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import type { PlanUsage } from "../harness/harnesses";

const PAGE_SIZE = 50;
/** An app tells it with its work; what it told before may have changed by use elsewhere. */
const FRESH_MS = 3_600_000;

interface ToldUsage {
  /** What the app told by itself. */
  readonly plan: PlanUsage | null;
  /** When it last refused to work, if it still does. */
  readonly limitSeenAt: number | null;
}

function windowsOf({ quota }: Harness, { plan, limitSeenAt }: ToldUsage, now: number): HarnessUsageWindow[] {
  const reported = (plan?.windows ?? []).map(
    (window): HarnessUsageWindow => ({
      ...window,
      reset_elapsed: window.resets_at !== null && window.resets_at <= now,
      source: "reported",
      observed_at: null,
    }),
  );
  const isExplained = reported.some(
    ({ used_percent, reset_elapsed }) => used_percent === 100 && !reset_elapsed,
  );
  if (!quota?.unknown || isExplained) return reported;
  const { used_percent, resets_at } = quota.unknown;
  return [
    ...reported,
    {
      kind: "unlabelled",
      model: null,
      used_percent,
      resets_at,
      reset_elapsed: false,
      source: "observed",
      observed_at: limitSeenAt,
    },
  ];
}

function absenceOf({ enabled, installed, logged_in }: Harness): HarnessUsageStatus["unavailable"] {
  if (!enabled) return "disabled";
  if (installed === false) return "not_installed";
  if (logged_in === false) return "signed_out";
  return null;
}

/** A page of what is known; a cursor of an earlier reading says that it is to be read anew. */
export function usagePage(harness: Harness, told: ToldUsage, now: number, cursor?: string): HarnessUsagePage {
  const absence = absenceOf(harness);
  const windows = absence === null ? windowsOf(harness, told, now) : [];
  const reported_at = windows.some(({ source }) => source === "reported") ? (told.plan?.at ?? null) : null;
  const isFresh = reported_at === null || now - reported_at < FRESH_MS;
  const status: HarnessUsageStatus = {
    coverage: windows.length === 0 ? "unavailable" : reported_at === null ? "partial" : "complete",
    freshness: windows.length === 0 ? "none" : isFresh ? "fresh" : "stale",
    reported_at,
    retry_pending: false,
    // An app that has told nothing by itself cannot be asked.
    unavailable: absence ?? (windows.length === 0 ? "unsupported" : null),
  };
  const about = { harness: harness.id, adapter: harness.adapter, status };
  const snapshot = digestOf(JSON.stringify(windows)).slice(0, 16);
  const [known = snapshot, from = "0"] = cursor?.split(".") ?? [];
  if (known !== snapshot) return { outcome: "snapshot_changed", ...about };
  const end = Number(from) + PAGE_SIZE;
  return {
    outcome: "page",
    ...about,
    windows: windows.slice(Number(from), end),
    total_windows: windows.length,
    next_cursor: end < windows.length ? `${snapshot}.${end}` : null,
  };
}
