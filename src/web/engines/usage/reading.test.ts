/*
 * Checks how pages of usage become one reading, and how readings are kept, ordered and put into
 * words. Small builders supply complete pages and windows, so that each case names only the fields
 * it is about. `read` runs the real reader over a fake tool that hands out prepared pages, while
 * the later tests call the functions directly.
 */
import type { HarnessUsagePage, HarnessUsageStatus, HarnessUsageWindow } from "@mivo/shared/engines/usage";
import { callerOver } from "@mivo/shared/runtime/calling/call";
import { expect, it } from "vitest";
import { formatPercent } from "../../i18n/formats";
import "../../i18n/testing";
import { translate } from "../../i18n/translate";
import type { I18n } from "../../i18n/use-i18n";
import { createUsageReader, keepRecentUsage, type ReportedUsage, withUsageWindows } from "./reading";
import { remainingText } from "./words";

const window = (fields: Partial<HarnessUsageWindow> = {}): HarnessUsageWindow => ({
  kind: "five_hour",
  model: null,
  used_percent: 40,
  resets_at: null,
  reset_elapsed: false,
  source: "reported",
  observed_at: null,
  ...fields,
});
/**
 * Complete, fresh and without a reason for missing data, so a page with this status is neither
 * stale nor partial. Its 1000 comes back as `checkedAt`.
 */
const fresh: HarnessUsageStatus = {
  coverage: "complete",
  freshness: "fresh",
  reported_at: 1000,
  retry_pending: false,
  unavailable: null,
};
const about = { harness: "claude", adapter: "claude" };
/**
 * A null `next_cursor` marks the last page, so by default the reading ends after this one.
 */
const page = (fields: Partial<HarnessUsagePage> = {}): HarnessUsagePage => ({
  outcome: "page",
  ...about,
  status: fresh,
  windows: [window()],
  next_cursor: null,
  ...fields,
});
/**
 * Has no windows, so the reason alone decides the outcome.
 */
const without = (unavailable: HarnessUsageStatus["unavailable"]) =>
  page({ status: { ...fresh, unavailable }, windows: [] });
/**
 * Must carry neither windows nor a cursor: with either of them, the reader takes the answer as
 * broken and doesn't start over.
 */
const changed: HarnessUsagePage = { outcome: "snapshot_changed", ...about, status: fresh };
const more = page({ next_cursor: "more" });

/** Reads what a Runtime that gives these pages one after the other tells. */
async function read(...pages: readonly HarnessUsagePage[]) {
  // Copied because `shift` below would otherwise empty the array in the table of cases.
  const left = [...pages];
  const callTool = async () => ({ structuredContent: left.shift() ?? {} });
  // With `refresh` false the reader skips `listHarnesses`, so the fake has to answer for usage
  // pages only.
  const usage = await createUsageReader(callerOver({ callTool }), "claude")(
    new AbortController().signal,
    false,
  );
  // Replaces the windows with their number, so that a case can simply expect `windows: 20`.
  return { ...usage, ...(usage.status === "reported" && { windows: usage.windows.length }) };
}

// The limit is 20 pages: 19 with a cursor and a last one give 20 windows, while 21 with a cursor
// never reach an end. A changed snapshot drops the pages read so far and starts over once, hence 1
// window and not 2; a second change is an error, even with a good page still to come.
it.each<[string, readonly HarnessUsagePage[], object]>([
  [
    "one page",
    [page()],
    { status: "reported", checkedAt: 1000, canRefresh: true, stale: false, partial: false },
  ],
  ["as many pages as may be", [...Array(19).fill(more), page()], { status: "reported", windows: 20 }],
  ["too many pages", Array(21).fill(more), { status: "error" }],
  ["pages of two readings", [more, changed, page()], { status: "reported", windows: 1 }],
  ["readings that change all the time", [changed, changed, page()], { status: "error" }],
  ["a page without its end", [page({ next_cursor: undefined })], { status: "error" }],
  ["a window that has begun anew", [page({ windows: [window({ reset_elapsed: true })] })], { stale: true }],
  ["nobody signed in", [without("signed_out")], { status: "signedOut" }],
  ["an app that tells nothing", [without("unsupported")], { status: "unavailable" }],
  ["an app that may tell later", [without("not_reported")], { status: "error" }],
])("reads %s", async (_, pages, usage) => {
  expect(await read(...pages)).toMatchObject(usage);
});

const reported = (checkedAt: number | null): ReportedUsage => ({
  status: "reported",
  checkedAt,
  canRefresh: true,
  stale: false,
  partial: false,
  windows: [],
});

it("keeps a reading for half an hour when the next one fails", () => {
  const failed = { status: "error" } as const;
  const minutes = (count: number) => count * 60_000;
  // Ten minutes are within the limit of 30 and 31 are beyond it. A reading without a time has no
  // age, so it isn't kept even at 0.
  expect(keepRecentUsage(failed, reported(1), minutes(10))).toEqual({ ...reported(1), stale: true });
  expect(keepRecentUsage(failed, reported(1), minutes(31))).toBe(failed);
  expect(keepRecentUsage(failed, reported(null), 0)).toBe(failed);
  expect(keepRecentUsage(reported(2), reported(1), 3)).toEqual(reported(2));
});

it("shows both windows of a plan, each once, before all others", () => {
  const shown = (id: string, kind: "fiveHour" | "weekly" | "modelLimit") =>
    ({ id, kind, remaining: 1, resetsAt: null }) as const;
  const [model, weekly] = [shown("model", "modelLimit"), shown("week", "weekly")];
  const ids = (hasPlan: boolean, ...windows: Parameters<typeof withUsageWindows>[0]) =>
    withUsageWindows(windows, hasPlan).map(({ id }) => id);
  // The missing five-hour window gets a placeholder with its kind as id, and the second weekly one
  // is dropped because the first match wins.
  expect(ids(true, model, weekly, shown("again", "weekly"))).toEqual(["fiveHour", "week", "model"]);
  // With no plan window reported at all, no placeholders are added, even for a plan.
  expect(ids(true, model)).toEqual(["model"]);
  expect(ids(false, model, weekly)).toEqual(["model", "week"]);
});

// 0.4 percent used leaves 0.996, which would round to 100% but is held at 99%. 99.5 used leaves
// 0.005, too little for a rounded figure.
it.each([
  [0, "100% remaining"],
  [0.4, "99% remaining"],
  [40, "60% remaining"],
  [99.5, "Less than 1% remaining"],
  [100, "Limit reached"],
  [null, "Not reported"],
])("words what is left when %s percent are used", async (used, words) => {
  const text: I18n["text"] = (key, values = {}) => translate(key, values, "en", "en");
  const i18n = { text, formatPercent: (share: number) => formatPercent(share, "en") };
  expect(remainingText(i18n, used === null ? null : (100 - used) / 100)).toBe(words);
});
