import { ReportCornerLinks } from "../report/links";
import { LanguagePicker } from "../settings/language-picker";

interface ReportFooterBarProps {
  /** For whoever cannot read the page yet. */
  readonly language?: boolean;
}

/** At the foot of the screens before the app. */
export function ReportFooterBar({ language = true }: ReportFooterBarProps) {
  return (
    <footer className="flex min-h-control-lg shrink-0 flex-wrap items-center justify-end gap-x-space-16 gap-y-space-4 px-space-16 pt-space-8 pb-[max(var(--spacing-space-8),env(safe-area-inset-bottom))]">
      {language && <LanguagePicker />}
      <ReportCornerLinks />
    </footer>
  );
}
