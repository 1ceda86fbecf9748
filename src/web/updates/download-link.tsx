/*
 * Renders an external link, styled as a button, to the address it is given, and counts its use
 * under its label's key.
 */
import { useI18n } from "../i18n/use-i18n";
import { LINK_BUTTON_CLASSES } from "../ui/button";
import { NavLink } from "../ui/nav-link";

export function DesktopDownloadLink({ url }: { readonly url: string }) {
  const { text } = useI18n();
  return (
    <NavLink href={url} track="desktopOnly.download" external className={LINK_BUTTON_CLASSES}>
      {text("desktopOnly.download")}
    </NavLink>
  );
}
