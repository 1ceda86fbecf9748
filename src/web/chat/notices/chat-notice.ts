import { type ChatNoticeInput, useEngineErrorCard, usePolicyCard, useSignedOutCard } from "./engine-cards";
import type { LeftOutContext } from "./left-out";
import type { ChatNotices } from "./order";
import { useRateLimitNotice } from "./rate-limit";
import { useSessionNotices } from "./session-notice";

/** What the chat's AI app has to say about the last turn. */
export function useAppNotices(
  input: ChatNoticeInput & LeftOutContext,
  /** Opens the choice of AI apps, where there is another one. */
  chooseApp: (() => void) | null,
) {
  const error = useEngineErrorCard(input);
  return {
    refused: error?.retryable === false ? error : null,
    policy: usePolicyCard(input),
    signedOut: useSignedOutCard(input),
    usageLimit: useRateLimitNotice(input, chooseApp),
    engineError: error,
    ...useSessionNotices(input),
  } satisfies Partial<ChatNotices>;
}
