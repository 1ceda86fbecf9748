import type { Chat } from "@mivo/shared/records/chat";
import { retryClaudeDiscovery, useClaudeDiscovery } from "../../engines/apps/claude-discovery";
import { type I18n, useI18n } from "../../i18n/use-i18n";
import { retryLimitCompile, useLimitCompileState } from "../../limits/chat-gates";
import type { LimitCompileState } from "../../limits/compile";
import { scopeOf } from "../../limits/verify";
import type { BannerSpec } from "../../ui/banner-spec";

// What a person is told while a chat's limits are not ready, which keep its messages back.

/** Says that the limits could not be worked out, with another try. */
export function limitsCompileBanner(text: I18n["text"], agent: string, onRetry: () => void): BannerSpec {
  const key = "limits.compile.title";
  const title = text(key);
  return {
    tone: "error",
    title,
    detail: text("limits.compile.body", { agent }),
    icon: "triangle-alert",
    action: {
      label: text("common.tryAgain"),
      track: "common.tryAgain",
      variant: "primary",
      onClick: onRetry,
    },
    report: { title, code: "chat.limitsCompile", key },
  };
}

interface WaitingLimits {
  readonly agent: string;
  /** Claude has to be found before the limits on the chat's folders can be written. */
  readonly discovery: "failed" | "waiting" | null;
  readonly onRetry: () => void;
}

/** Says that the person's message waits for the limits on the chat's folders. */
export function limitsWaitingBanner(
  text: I18n["text"],
  { agent, discovery, onRetry }: WaitingLimits,
): BannerSpec | null {
  if (discovery === "failed") return limitsCompileBanner(text, agent, onRetry);
  const title = text("chat.limitsWaiting.title", { agent });
  return discovery === "waiting" ? { tone: "neutral", title, icon: "clock" } : null;
}

/** What there is to say of the chat's limits; null once they are all in place. */
export function useFirstMessageLimits(chatId: string, chat: Chat | null, agent: string): BannerSpec | null {
  const { text } = useI18n();
  const scope = chat && scopeOf(chat);
  const compile = useLimitCompileState(scope?.coworkerId ?? null, scope?.projectId ?? null);
  const sessionId = chat?.active_session_id ?? chatId;
  const discovery = useClaudeDiscovery(sessionId);
  if (!chat || !scope || chat.archived) return null;
  return (
    limitsWaitingBanner(text, {
      agent,
      discovery,
      onRetry: () => retryClaudeDiscovery(sessionId),
    }) ??
    (compile === "failed" ? limitsCompileBanner(text, agent, () => void retryLimitCompile(scope)) : null)
  );
}

/** Stands in the composer while the first message of a chat waits for its limits. */
export const limitsPlaceholder = (
  compile: LimitCompileState,
  chat: Pick<Chat, "pending_first_message"> | null,
) => {
  if (compile === null || !chat?.pending_first_message) return null;
  return compile === "waiting" ? "limits.compile.composerWaiting" : "limits.compile.composerFailed";
};
