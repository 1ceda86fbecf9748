import { rateLimitMessage, singleEngineLimitNotice } from "../../engines/apps/rate-limits";
import { useI18n } from "../../i18n/use-i18n";
import { useHarnesses } from "../../stores/harnesses";
import type { BannerSpec } from "../../ui/banner-spec";
import type { ChatNoticeInput } from "./engine-cards";
import { findRateLimitNotice } from "./engine-error";
import { chooseAppAction } from "./quota-handoff";

/** The AI app has no use left for now: says when it will. */
export function useRateLimitNotice(
  input: ChatNoticeInput,
  chooseApp: (() => void) | null,
): BannerSpec | null {
  const { agent, events, archived, running } = input;
  const i18n = useI18n();
  const { harnesses } = useHarnesses();
  const limited = archived || running ? null : findRateLimitNotice(events);
  if (!limited) return null;
  const { harness, resets_at } = limited.payload;
  const limit = singleEngineLimitNotice(harness, resets_at, harnesses);
  return {
    ...{ tone: "neutral", icon: "clock", ...rateLimitMessage(i18n, agent, limit, "continue") },
    ...(chooseApp && { action: chooseAppAction(i18n.text, chooseApp) }),
  };
}
