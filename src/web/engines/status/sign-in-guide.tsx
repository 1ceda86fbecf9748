/*
 * Turns an app's row and the current language into an external link, whose address signInGuideLink
 * alone decides.
 */
import { useI18n } from "../../i18n/use-i18n";
import { NavLink } from "../../ui/nav-link";
import type { EngineStatusRow } from "./rows";
import { signInGuideLink } from "./words";

/** Leads to the guide to signing in; nothing for apps that need none. */
export function SignInGuide({ row }: { readonly row: EngineStatusRow }) {
  const { text, locale } = useI18n();
  // Only null hides the link: the check below then gives false, which React renders as nothing.
  const href = signInGuideLink(row, locale);
  return (
    href !== null && (
      <NavLink
        href={href}
        external
        track="engines.signIn.guide"
        className="mivo-touch self-start font-semibold text-accent-text text-small underline underline-offset-2"
      >
        {text("engines.signIn.guide")}
      </NavLink>
    )
  );
}
