/*
 * Builds the banner for work that cannot start because AI apps are used up. The message comes
 * either from the short form here, for a single app, or from the fuller text shared with other
 * limit messages. The buttons are worked out apart from it, from the alternatives and the
 * callbacks given, and both are merged into one banner spec.
 */
import type { I18n } from "../../i18n/use-i18n";
import { isSameDay } from "../../i18n/when";
import type { BannerAction } from "../../ui/banner";
import type { BannerSpec } from "../../ui/banner-spec";
import { aiAppName } from "./names";
import { type EngineLimit, type LimitMessage, rateLimitMessage } from "./rate-limits";

interface QuotaNoticeOptions {
  /** The coworker's name. */
  readonly agent: string;
  /**
   * With more than one app in it, the full message is used even if short is set.
   */
  readonly limit: EngineLimit;
  /** Says less, where only one app is used up. */
  readonly short?: boolean;
  /** The AI apps that could do the work now. */
  readonly alternatives?: readonly string[];
  readonly onOpenPicker?: () => void;
  readonly onChooseApp?: (engine: string) => void;
  readonly onRetry: () => void;
}

/** Says when work can begin that an AI app has no use left for, and what could do it now. */
export function quotaNotice(i18n: I18n, options: QuotaNoticeOptions): BannerSpec {
  const { agent, limit, short = false, alternatives = [], onOpenPicker, onChooseApp, onRetry } = options;
  const { text } = i18n;
  const message =
    short && limit.engines.length === 1
      ? shortMessage(i18n, limit, alternatives)
      : rateLimitMessage(i18n, agent, limit, "start");
  // Choosing needs both an alternative and its callback, so a caller that passes neither callback
  // gets just the retry button, which is there in every case.
  const actions: readonly BannerAction[] = [
    ...(alternatives.length > 0 && onOpenPicker
      ? [
          {
            label: text("chat.rateLimit.chooseApp"),
            track: "chat.rateLimit.chooseApp",
            onClick: onOpenPicker,
          } as const,
        ]
      : []),
    ...(onChooseApp
      ? alternatives.map((engine) => ({
          label: text("change.useEngine", { engine: aiAppName(engine) }),
          track: "change.useEngine" as const,
          onClick: () => onChooseApp(engine),
        }))
      : []),
    { label: text("common.tryAgain"), track: "common.tryAgain", onClick: onRetry },
  ];
  // The banner's alternatives are the buttons, not the app ids that the option of the same name
  // holds.
  return { tone: "neutral", icon: "clock", ...message, alternatives: actions };
}

function shortMessage(
  i18n: I18n,
  { engines, resetsAt }: EngineLimit,
  alternatives: readonly string[],
): LimitMessage {
  const { text, formatList } = i18n;
  const names = formatList(alternatives.map(aiAppName), "disjunction");
  // Either part may be missing: an empty time text and a false are both filtered out before
  // joining, so no stray space is left.
  const details = [
    backText(i18n, resetsAt),
    alternatives.length > 0 && text("errors.engine.rateLimited.quota.alternatives", { engines: names }),
  ];
  return {
    title: text("errors.engine.rateLimited.quota.title", { engine: aiAppName(engines[0] ?? "") }),
    detail: details.filter(Boolean).join(" "),
  };
}

function backText({ text, formatDate, formatTime }: I18n, resetsAt: number | null): string {
  const now = new Date();
  // A reset that is due right now counts as past, so no time is promised that has already come.
  if (resetsAt === null || resetsAt <= now.getTime()) return "";
  const reset = new Date(resetsAt);
  // A reset later today and one on another day have different texts; both get the date and the
  // time to fill in.
  const key = isSameDay(reset, now) ? "backAt" : "backOn";
  return text(`errors.engine.rateLimited.quota.${key}`, {
    date: formatDate(reset),
    time: formatTime(reset),
  });
}
