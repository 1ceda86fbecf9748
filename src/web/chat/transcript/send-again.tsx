import { createContext, useContext } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { BaseButton, LINK_BUTTON_CLASSES } from "../../ui/button";

/** The offer to give the coworker a message again whose turn has failed. */
export interface SendAgain {
  /** The key of the item that tells of the failure. */
  readonly endingKey: string;
  readonly sending: boolean;
  /** A file that went with the message is gone. */
  readonly missing: boolean;
  readonly run: () => void;
}

export const SendAgainContext = createContext<SendAgain | null>(null);

/** Stands where the transcript tells of the failure. */
export function SendAgainButton({
  endingKey,
  text,
}: {
  readonly endingKey: string;
  readonly text: I18n["text"];
}) {
  const again = useContext(SendAgainContext);
  if (again?.endingKey !== endingKey) return null;
  return (
    <BaseButton
      track="chat.sendAgain.action"
      disabled={again.sending}
      onClick={again.run}
      className={`mivo-touch ${LINK_BUTTON_CLASSES}`}
    >
      {text(again.sending ? "chat.sendAgain.sending" : "chat.sendAgain.action")}
    </BaseButton>
  );
}
