import { featureOff } from "../../../device/bridge";
import { useI18n } from "../../../i18n/use-i18n";
import { LINK_BUTTON_CLASSES } from "../../../ui/button";
import { LocalPathBaseContext, LocalPathLink } from "../../markdown/local-links";
import type { ViewReference } from "../reference";

/** Opens a file that the page cannot show in the program that the computer has for it. */
export function TooLargeOpenLink({ reference }: { readonly reference: ViewReference }) {
  const { text } = useI18n();
  if (featureOff("openLocally")) return null;
  return (
    <LocalPathBaseContext value={reference.sessionId}>
      <LocalPathLink href={reference.entry} className={LINK_BUTTON_CLASSES}>
        {text("chat.views.tooLarge.open")}
      </LocalPathLink>
    </LocalPathBaseContext>
  );
}
