import { useEffect } from "react";
import { useI18n } from "../i18n/use-i18n";
import { trackErrorShown } from "../telemetry/usage";
import { BaseButton, Button, LINK_BUTTON_CLASSES } from "../ui/button";
import type { ReportThisButtonProps } from "../ui/notice-parts";
import { liftToasts } from "../ui/toasts";
import { openFeedback, openReportDialog } from "./dialog-state";
import { useReportInfo, useTakesReports } from "./info";

/** Reports the error that it stands beside. Where errors are not reported by themselves, people are asked to. */
export function ReportThisButton(props: ReportThisButtonProps) {
  const { report, look, size = "md", setup = false, availableReadOnly } = props;
  const { text } = useI18n();
  const info = useReportInfo();
  useEffect(() => trackErrorShown(report.key), [report.key]);
  if (info?.isOff || (!info?.beta && !setup)) return null;
  const open = () => void openReportDialog(report);
  if (look === "link")
    return (
      <BaseButton
        track="report.this"
        availableReadOnly={availableReadOnly}
        onClick={open}
        className={`pointer-coarse:min-h-control-lg ${LINK_BUTTON_CLASSES}`}
      >
        {text("report.this")}
      </BaseButton>
    );
  return (
    <Button
      variant="secondary"
      size={size}
      track="report.this"
      availableReadOnly={availableReadOnly}
      onClick={open}
    >
      {text(setup ? "report.corner" : "report.this")}
    </Button>
  );
}

const CORNER_CLASSES =
  "mivo-touch text-caption text-secondary underline underline-offset-2 hover:text-primary";

/** For whoever has no menu to report from. */
export function ReportCornerLinks() {
  const { text } = useI18n();
  const takesReports = useTakesReports();
  useEffect(liftToasts, []);
  if (!takesReports) return null;
  return (
    <div className="flex flex-wrap items-center justify-end gap-x-space-16">
      <BaseButton
        track="report.corner"
        availableReadOnly
        onClick={() => void openReportDialog()}
        className={CORNER_CLASSES}
      >
        {text("report.corner")}
      </BaseButton>
      <BaseButton
        track="report.feedback.title"
        availableReadOnly
        onClick={() => void openFeedback()}
        className={CORNER_CLASSES}
      >
        {text("report.feedback.title")}
      </BaseButton>
    </div>
  );
}
