import type { I18n } from "../../i18n/use-i18n";
import type { EndingItem } from "./model/model";

/** Says why a message got no answer, or not all of one: below the message, or where the answer breaks off. */
export function EndingNote({
  item: { cause, begun, engine },
  text,
}: {
  readonly item: EndingItem;
  readonly text: I18n["text"];
}) {
  return (
    <p className={`text-caption text-secondary ${begun ? "" : "-mt-space-12 self-end text-right"}`}>
      {text(`chat.turnEnd.${cause}`, { begun: begun ? "yes" : "no", engine })}
    </p>
  );
}
