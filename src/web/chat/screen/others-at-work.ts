import { useI18n } from "../../i18n/use-i18n";
import { stopHelpers } from "../delivery/stop";
import { useOpenChat } from "../open/open-chat";
import { activeHelpers } from "../transcript/helpers";
import { useOpenParts } from "../transcript/parts";
import { waitingForText } from "../transcript/thread-team/lists";

interface OthersAtWork {
  /** Helpers go on while the coworker itself rests. */
  readonly active: boolean;
  /** The names of those for whom the coworker waits. */
  readonly awaited: string | null;
  readonly stop: () => void;
}

/** The coworker's own turn may be over while its helpers still work, or others from whom it wants to hear. */
export function useOthersAtWork(isCoworkerActive: boolean): OthersAtWork {
  const { text, formatList } = useI18n();
  const { chatId } = useOpenChat();
  const { helpers, talk } = useOpenParts();
  const working = isCoworkerActive ? [] : activeHelpers(helpers);
  const helper = working.length > 0 ? text("chat.team.helper") : null;
  return {
    active: working.length > 0,
    awaited: waitingForText(talk, formatList) ?? helper,
    stop: () => void stopHelpers(chatId, working),
  };
}
