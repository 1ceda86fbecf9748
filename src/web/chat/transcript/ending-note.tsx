import type { I18n } from "../../i18n/use-i18n";
import type { EndingItem } from "./model/model";
import { SendAgainButton } from "./send-again";

/** Says why a message got no answer, or not all of one: below the message, or where the answer breaks off. */
export function EndingNote({
  item: { key, cause, begun, engine },
  text,
}: {
  readonly item: EndingItem;
  readonly text: I18n["text"];
}) {
  return (
    <div
      className={`flex flex-wrap items-baseline gap-x-space-8 text-caption text-secondary ${begun ? "" : "-mt-space-12 justify-end self-end text-right"}`}
    >
      <p>{text(`chat.turnEnd.${cause}`, { begun: begun ? "yes" : "no", engine })}</p>
      <SendAgainButton endingKey={key} text={text} />
    </div>
  );
}
