import type { SessionEvent } from "@mivo/shared/runtime/protocol/events";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { expect, it } from "vitest";
import type { I18n } from "../../i18n/use-i18n";
import { EMPTY_LOG, mergeEvents } from "../../stores/event-log";
import { rateLimitNotice } from "./rate-limit";

const NOW = new Date(2026, 4, 4, 12);
const at = (day: number, hour: number) => new Date(2026, 4, day, hour).getTime();
const i18n = {
  text: (key: string, values: Readonly<Record<string, unknown>> = {}) =>
    `${key} ${values.engine ?? ""} ${values.next ?? ""}`.trim(),
  formatTime: String,
  formatDate: String,
  formatList: String,
} as unknown as I18n;
const codex = (routing_reason: string, resets_at = 0) =>
  ({
    id: "codex",
    enabled: true,
    routing_reason,
    quota: { five_hour: { used_percent: 100, resets_at }, weekly: null },
  }) as unknown as Harness;

const KEY = "00000000-0000-4000-8000-000000000001";
const limited = (resets_at: number | null) => {
  const events = [
    { type: "user_message", payload: { text: "Go", attachments: null, key: KEY } },
    { type: "rate_limited", payload: { harness: "claude", message: "Too much", resets_at } },
  ];
  const numbered = events.map((event, seq) => ({ ...event, seq: seq + 1, at: 0 }) as unknown as SessionEvent);
  return mergeEvents(EMPTY_LOG, numbered).log;
};
const choose = () => {};
const unanswered = [{ key: KEY, ending: "rate_limited", has_begun: false }] as const;
const idle = { applies: true, unanswered, keys: [], harnesses: [], engines: null, onContinue: choose };

it.each([
  ["later today", at(4, 15), {}, "chat.limitResume.waitingAt Claude", "chat.rateLimit.chooseApp"],
  ["on another day", at(5, 15), {}, "chat.limitResume.waitingOn Claude", "chat.rateLimit.chooseApp"],
  [
    "sooner in another AI app",
    at(5, 15),
    { harnesses: [codex("rate_limited", at(4, 14))] },
    "chat.limitResume.waitingInAt ChatGPT",
    "chat.rateLimit.chooseApp",
  ],
  ["only if the person wants that", at(4, 15), { applies: false }, "errors.", "chat.limitResume.continueAt"],
  ["at no time that anybody knows", null, {}, "errors.", "chat.rateLimit.chooseApp"],
  ["only once by itself", at(4, 15), { keys: [KEY] }, "errors.", "chat.rateLimit.chooseApp"],
])("says of limited work that it goes on %s", (_, resetsAt, options, title, action) => {
  const notice = rateLimitNotice(i18n, "Ana", limited(resetsAt), choose, { ...idle, ...options }, NOW);
  expect(notice?.title).toContain(title);
  expect(notice?.action?.label).toContain(action);
});
