/*
 * Frames whatever the caller passes as children in a bordered section, under a translated heading
 * that does not depend on the caller.
 */
import type { ReactNode } from "react";
import { useI18n } from "../../i18n/use-i18n";

export function EngineBox({ children }: { readonly children: ReactNode }) {
  const { text } = useI18n();
  return (
    <section className="flex w-full flex-col items-start gap-space-10 rounded-lg border border-subtle bg-surface p-space-16">
      <h2 className="font-semibold">{text("profile.advanced.engine")}</h2>
      {children}
    </section>
  );
}
