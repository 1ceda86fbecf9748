import type { BannerSpec } from "../../ui/banner-spec";
import { type ChatNoticeInput, useEngineErrorCard, usePolicyCard, useSignedOutCard } from "./engine-cards";
import type { LeftOutContext } from "./left-out";
import { useRateLimitNotice } from "./rate-limit";
import { useSessionNotice } from "./session-notice";

/** The one thing that the chat's AI app has to say about the last turn. */
export function useChatNotice(
  input: ChatNoticeInput & LeftOutContext,
  /** Opens the choice of AI apps, where there is another one. */
  chooseApp: (() => void) | null,
): BannerSpec | null {
  const error = useEngineErrorCard(input);
  const policy = usePolicyCard(input);
  const signedOut = useSignedOutCard(input);
  const limit = useRateLimitNotice(input, chooseApp);
  const session = useSessionNotice(input);
  if (error?.retryable === false) return error;
  // What kept the last message from being sent matters more.
  if (policy ?? signedOut) return policy ?? signedOut;
  if (input.failure) return null;
  return limit ?? error ?? session;
}
