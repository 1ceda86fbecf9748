import type { ReactNode } from "react";
import type { I18n } from "../../i18n/use-i18n";
import { NOTE_CLASS, UNDER_MESSAGE_CLASS } from "./bubble-classes";
import type { EndingItem } from "./model/model";
import { SendAgainButton } from "./send-again";

interface EndingNoteProps {
  readonly item: EndingItem;
  readonly text: I18n["text"];
  /** Who did not answer, where it could be somebody else. */
  readonly name?: string | undefined;
  /** How to go on, where that is not the open chat's own. */
  readonly actions?: ReactNode;
}

/** Says why a message got no answer, or not all of one: below the message, or where the answer breaks off. */
export function EndingNote({ item: { key, cause, begun, engine }, text, name, actions }: EndingNoteProps) {
  const words = text(`chat.turnEnd.${cause}`, { begun: begun ? "yes" : "no", engine });
  return (
    <div className={begun ? NOTE_CLASS : UNDER_MESSAGE_CLASS}>
      <p>{name === undefined ? words : `${name} · ${words}`}</p>
      {actions ?? <SendAgainButton endingKey={key} text={text} />}
    </div>
  );
}
