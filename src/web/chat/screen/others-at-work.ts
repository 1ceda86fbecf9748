import { useI18n } from "../../i18n/use-i18n";
import { stopChat, stopHelpers } from "../delivery/stop";
import { useOpenChat } from "../open/open-chat";
import { activeHelpers } from "../transcript/helpers";
import { useOpenParts } from "../transcript/parts";
import { waitingForText } from "../transcript/thread-team/lists";

interface OthersAtWork {
  /** Others go on while the coworker itself rests. */
  readonly active: boolean;
  /** The names of those for whom the coworker waits. */
  readonly awaited: string | null;
  /** A teammate whose own line says that they are at work, and whom the stop button stops. */
  readonly teammate: string | null;
  readonly stop: () => void;
}

/** The coworker's own turn may be over while its helpers or teammates still work. */
export function useOthersAtWork(isCoworkerActive: boolean): OthersAtWork {
  const { text, formatList } = useI18n();
  const { chatId } = useOpenChat();
  const { helpers, talk, team } = useOpenParts();
  const working = isCoworkerActive ? [] : activeHelpers(helpers);
  const teammate = isCoworkerActive ? null : team.stopTeammate;
  const helper = working.length > 0 ? text("chat.team.helper") : null;
  return {
    active: working.length > 0 || teammate !== null,
    awaited: (teammate ? null : waitingForText(talk, formatList)) ?? helper,
    teammate: teammate?.name ?? null,
    stop() {
      if (teammate) void stopChat(teammate.key, teammate.sessionId, "person");
      if (working.length > 0) void stopHelpers(chatId, working);
    },
  };
}
