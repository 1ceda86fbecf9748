import type { BannerSpec } from "../../ui/banner-spec";
import { type ChatNoticeInput, useEngineErrorCard, usePolicyCard, useSignedOutCard } from "./engine-cards";
import { useRateLimitNotice } from "./rate-limit";
import { useUnsupportedDesktopNotice } from "./unsupported-desktop";

/** The one thing that the chat's AI app has to say about the last turn. */
export function useChatNotice(
  input: ChatNoticeInput,
  /** Opens the choice of AI apps, where there is another one. */
  chooseApp: (() => void) | null,
): BannerSpec | null {
  const error = useEngineErrorCard(input);
  const policy = usePolicyCard(input);
  const signedOut = useSignedOutCard(input);
  const limit = useRateLimitNotice(input, chooseApp);
  const desktop = useUnsupportedDesktopNotice(input.events);
  if (error?.retryable === false) return error;
  // What kept the last message from being sent matters more.
  return policy ?? signedOut ?? (input.failure ? null : (limit ?? error ?? desktop));
}
