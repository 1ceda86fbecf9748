import { useI18n } from "../../i18n/use-i18n";
import { useMovingTo } from "../delivery/continuation/under-way";
import { heldReasonText } from "../delivery/steering";
import { useOpenChat } from "../open/open-chat";

/** Why a message waits that the person sends while the open chat moves to another AI app; otherwise undefined. */
export function useMoveNote(): string | undefined {
  const { text } = useI18n();
  const { chatId, source, running } = useOpenChat();
  if (useMovingTo(chatId) === null) return undefined;
  return heldReasonText(running ? "waiting_for_turn_end" : "waiting_for_turn_gate", text, source.agent);
}
