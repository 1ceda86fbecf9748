/*
 * Exercises the activity trail through its public functions: its limits in number and age, its
 * listeners, and what each recorder adds or silently drops. The trail is one store for the whole
 * module, so every test starts by emptying it. The clock is frozen, which makes times and
 * durations exact.
 */
import { beforeEach, expect, it, vi } from "vitest";
import {
  type ActivityBreadcrumb,
  activityBreadcrumbs,
  forgetActivity,
  recordActivity,
  recordCallFailure,
  recordDictationExit,
  recordUiActivity,
  runtimeCallBreadcrumb,
  subscribeActivity,
} from "./activity";

const NOW = 1_800_000_000_000;
const MINUTE = 60_000;

const visit = (at: number, screen = "settings"): ActivityBreadcrumb => ({
  timestamp: at / 1000,
  category: "navigation",
  data: { screen },
});

beforeEach(() => {
  vi.useFakeTimers({ now: NOW, toFake: ["Date"] });
  // With 0 as the present, the cut-off lies before 1970, so breadcrumbs of any age are returned
  // and removed, even those that a test dated ahead of the clock.
  forgetActivity(activityBreadcrumbs(0));
  return () => vi.useRealTimers();
});

it("keeps the last hundred things of the last hour", () => {
  const visits = Array.from({ length: 101 }, (_, index) => visit(NOW + index));
  for (const crumb of visits) recordActivity(crumb);
  expect(activityBreadcrumbs()).toEqual(visits.slice(1));

  // Recording trims by the new breadcrumb's own time: the cut-off becomes NOW plus 1 minute, and
  // the hundred earlier visits fall out. Reading at 122 minutes moves it to 62, past this one too.
  recordActivity(visit(NOW + 61 * MINUTE));
  expect(activityBreadcrumbs(NOW + 61 * MINUTE)).toHaveLength(1);
  expect(activityBreadcrumbs(NOW + 122 * MINUTE)).toEqual([]);
});

it("tells of every change, and forgets the very breadcrumbs that were delivered", () => {
  const listener = vi.fn();
  const stop = subscribeActivity(listener);
  const [delivered, later] = [visit(NOW), visit(NOW)];
  recordActivity(delivered);
  recordActivity(later);
  forgetActivity([delivered]);
  expect(activityBreadcrumbs()).toEqual([later]);
  // Both breadcrumbs have equal contents, so only identity shows that the right one stayed.
  expect(activityBreadcrumbs()[0]).toBe(later);
  stop();
  recordActivity(visit(NOW));
  // Two recordings and one removal; the last recording comes after `stop`.
  expect(listener).toHaveBeenCalledTimes(3);
});

const recordCall = (tool: string, args: object, ...result: [code: string, field?: string | null]) =>
  runtimeCallBreadcrumb(tool, { ...args }, NOW - 5)(...result);

it.each<[string, () => unknown, object | undefined]>([
  ["a call", () => recordCall("send", {}, "ok"), { tool: "send", code: "ok", duration_ms: 5 }],
  [
    "a list of records",
    () => recordCall("records_list", { collection: "chats" }, "ok"),
    { tool: "records_list", code: "ok", duration_ms: 5, collection: "chats" },
  ],
  [
    "a refused argument",
    () => recordCall("spawn", {}, "forbidden", "x".repeat(200)),
    { tool: "spawn", code: "forbidden", duration_ms: 5, field: "x".repeat(128) },
  ],
  ["no code that is a sentence", () => recordCall("send", {}, "Ana's file"), undefined],
  ["no screen that is a path", () => recordActivity(visit(NOW, "/home/ana")), undefined],
  ["a counted action", () => recordUiActivity("action", "profile.header.newChat"), { action: "new_chat" }],
  ["no action without a word", () => recordUiActivity("action", "activity.loadMore"), undefined],
  [
    "a changed setting",
    () => recordUiActivity("setting", "settings.theme.title"),
    { action: "change_setting", key: "settings.theme.title" },
  ],
  [
    "a failed call",
    () => recordCallFailure({ stage: "capture", reason: "blocked" }),
    { stage: "capture", reason: "blocked" },
  ],
  ["an exit", () => recordDictationExit(0, null), { stage: "exit", exit_code: 0 }],
  ["an odd exit", () => recordDictationExit(2 ** 32, "SIGUSR1"), { stage: "exit", signal: "other" }],
])("records %s", (_name, record, data) => {
  record();
  // `toStrictEqual` also fails on a key that holds undefined, so a value left out must have no key
  // at all: 2 ** 32 is one above the highest exit code, and `exit_code` is missing there.
  expect(activityBreadcrumbs().map((crumb) => crumb.data)).toStrictEqual(data === undefined ? [] : [data]);
});
