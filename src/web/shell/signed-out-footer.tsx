import { useEffect } from "react";
import { LanguagePicker } from "../settings/language-picker";
import { liftToasts } from "../ui/toasts";

/** At the foot of the screens before the app, for whoever cannot read the page yet. */
export function SignedOutFooter() {
  useEffect(liftToasts, []);
  return (
    <footer className="flex min-h-control-lg shrink-0 items-center justify-end gap-space-8 px-space-16 pb-[env(safe-area-inset-bottom)]">
      <LanguagePicker />
    </footer>
  );
}
