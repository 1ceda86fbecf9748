import type { Chat } from "@mivo/shared/records/chat";
import {
  canResumeAfterLimit,
  type LimitResume,
  limitMoveId,
  soonestAvailableEngine,
} from "@mivo/shared/runtime/limit-resume";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import type { Unanswered } from "@mivo/shared/runtime/protocol/status";
import { aiAppName } from "../../engines/apps/names";
import { rateLimitMessage, singleEngineLimitNotice } from "../../engines/apps/rate-limits";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import { isSameDay } from "../../i18n/when";
import type { EventLog } from "../../stores/event-log";
import { useHarnesses } from "../../stores/harnesses";
import { useChatValue, useSettings } from "../../stores/records";
import type { BannerAction } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";
import { setContinueAfterLimits } from "../delivery/after-limits";
import { lastEndedTurn } from "../transcript/model/turn-errors";
import type { ChatNoticeInput } from "./engine-cards";
import { findRateLimitNotice } from "./engine-error";
import { chooseAppAction } from "./quota-handoff";

interface RateLimitOptions {
  /** The chat goes on by itself once it can. */
  readonly applies: boolean;
  readonly unanswered: readonly Unanswered[];
  /** Of the messages with which Mivo had the chat go on. */
  readonly keys: readonly string[];
  readonly harnesses: readonly Harness[];
  /** The AI apps that the person works with; null: all. */
  readonly engines: readonly string[] | null;
  /** Has the chat go on by itself; null for a session without a chat. */
  readonly onContinue: (() => void) | null;
}

/** Says when the coworker goes on, and in which AI app. */
export function limitResumeTexts(
  { text, formatTime, formatDate }: I18n,
  agent: string,
  limited: string,
  resume: LimitResume,
  now: Date,
): Pick<BannerSpec, "title" | "detail"> {
  const at = new Date(resume.at);
  const isToday = isSameDay(at, now);
  const engine = aiAppName(resume.engine);
  const values = { agent, engine, time: formatTime(at), date: formatDate(at) };
  if (resume.engine === limited)
    return {
      title: text(isToday ? "chat.limitResume.waitingAt" : "chat.limitResume.waitingOn", values),
      detail: text("chat.limitResume.body", { engine }),
    };
  return {
    title: text(isToday ? "chat.limitResume.waitingInAt" : "chat.limitResume.waitingInOn", values),
    detail: text("chat.limitResume.bodyOther", { engine: aiAppName(limited), next: engine }),
  };
}

/** The AI app has no use left for now: says when the work goes on, or how it can. */
export function rateLimitNotice(
  i18n: I18n,
  agent: string,
  events: EventLog,
  chooseApp: (() => void) | null,
  { applies, unanswered, keys, harnesses, engines, onContinue }: RateLimitOptions,
  now = new Date(),
): BannerSpec | null {
  const limited = findRateLimitNotice(events);
  if (!limited) return null;
  const { harness, resets_at } = limited.payload;
  const turn = lastEndedTurn(events) ?? [];
  const couldNotMove = turn.some(
    (event) => event.type === "continuation_changed" && event.payload.request_id === limitMoveId(limited.seq),
  );
  const soonest = canResumeAfterLimit(unanswered, keys)
    ? soonestAvailableEngine(harness, resets_at, harnesses, couldNotMove ? [harness] : engines)
    : null;
  const resume = soonest && soonest.at > now.getTime() ? soonest : null;
  const words =
    applies && resume
      ? limitResumeTexts(i18n, agent, harness, resume, now)
      : rateLimitMessage(i18n, agent, singleEngineLimitNotice(harness, resets_at, harnesses), "continue");
  const action =
    !applies && resume && onContinue
      ? continueAction(i18n, resume, now, onContinue)
      : chooseApp && chooseAppAction(i18n.text, chooseApp);
  return { tone: "neutral", icon: "clock", ...words, ...(action && { action }) };
}

function continueAction(
  { text, formatTime, formatDate }: I18n,
  resume: LimitResume,
  now: Date,
  onClick: () => void,
): BannerAction {
  const at = new Date(resume.at);
  const key = isSameDay(at, now) ? "chat.limitResume.continueAt" : "chat.limitResume.continueOn";
  return {
    label: text(key, { time: formatTime(at), date: formatDate(at) }),
    track: key,
    variant: "secondary",
    onClick,
  };
}

const resumeFields = ({ continue_after_limits, limit_resume_keys }: Chat) => ({
  continue_after_limits,
  limit_resume_keys,
});

export function useRateLimitNotice(
  input: ChatNoticeInput,
  chooseApp: (() => void) | null,
): BannerSpec | null {
  const { chatId, agent, events, status, running } = input;
  const i18n = useI18n();
  const { harnesses } = useHarnesses();
  const settings = useSettings();
  const chat = useChatValue(chatId, resumeFields);
  if (running) return null;
  return rateLimitNotice(i18n, agent, events, chooseApp, {
    applies: chat !== undefined && (settings.continue_after_limits || chat.continue_after_limits === true),
    unanswered: status?.unanswered ?? [],
    keys: chat?.limit_resume_keys ?? [],
    harnesses,
    engines: settings.engines,
    onContinue: chat ? () => void setContinueAfterLimits(chatId, true) : null,
  });
}
