import { createHash } from "node:crypto";
import type { HarnessUsagePage, HarnessUsageStatus, HarnessUsageWindow } from "@mivo/shared/engines/usage";
import type { Harness, QuotaWindow } from "@mivo/shared/runtime/protocol/tools";

const PAGE_SIZE = 50;

/** The windows of an app's plan that are known: those that it told, and the limit that it was seen to refuse work for. */
function windowsOf({ quota }: Harness, observedAt: number | null, now: number): HarnessUsageWindow[] {
  if (!quota) return [];
  const describe = (
    kind: HarnessUsageWindow["kind"],
    window: QuotaWindow | null | undefined,
    more: Partial<HarnessUsageWindow> = {},
  ): HarnessUsageWindow[] =>
    window
      ? [
          {
            ...{ kind, model: null, ...window, source: "reported" as const, observed_at: null },
            reset_elapsed: window.resets_at !== null && window.resets_at <= now,
            ...more,
          },
        ]
      : [];
  return [
    ...describe("five_hour", quota.five_hour),
    ...describe("weekly", quota.weekly),
    ...Object.entries(quota.models ?? {}).flatMap(([model, window]) =>
      describe("unlabelled", window, { model }),
    ),
    ...describe("unlabelled", quota.unknown, { source: "observed", observed_at: observedAt }),
  ];
}

function absenceOf({ enabled, installed, logged_in }: Harness): HarnessUsageStatus["unavailable"] {
  if (!enabled) return "disabled";
  if (installed === false) return "not_installed";
  if (logged_in === false) return "signed_out";
  return null;
}

/** A page of what is known; a cursor of an earlier reading says that it is to be read anew. */
export function usagePage(
  harness: Harness,
  observedAt: number | null,
  now: number,
  cursor?: string,
): HarnessUsagePage {
  const absence = absenceOf(harness);
  const windows = absence === null ? windowsOf(harness, observedAt, now) : [];
  const hasReported = windows.some(({ source }) => source === "reported");
  const status: HarnessUsageStatus = {
    coverage: windows.length === 0 ? "unavailable" : hasReported ? "complete" : "partial",
    freshness: windows.length === 0 ? "none" : harness.quota?.stale ? "stale" : "fresh",
    reported_at: null,
    retry_pending: false,
    // An app that has told nothing by itself cannot be asked.
    unavailable: absence ?? (windows.length === 0 ? "unsupported" : null),
  };
  const about = { harness: harness.id, adapter: harness.adapter, status };
  const snapshot = createHash("sha256").update(JSON.stringify(windows)).digest("hex").slice(0, 16);
  const [known = snapshot, from = "0"] = cursor?.split(".") ?? [];
  if (known !== snapshot) return { outcome: "snapshot_changed", ...about };
  const end = Number(from) + PAGE_SIZE;
  return {
    ...{ outcome: "page", ...about },
    windows: windows.slice(Number(from), end),
    total_windows: windows.length,
    next_cursor: end < windows.length ? `${snapshot}.${end}` : null,
  };
}
