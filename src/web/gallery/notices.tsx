import { useEffect, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { Banner, StatusStrip } from "../ui/banner";
import { BaseButton, Button, LINK_BUTTON_CLASSES } from "../ui/button";
import { LoadingLine } from "../ui/loading-line";
import { installNoticeParts } from "../ui/notice-parts";
import { ShieldNote } from "../ui/shield-note";
import { ToastStack } from "../ui/toast-stack";
import { liftToasts, pushToast, replaceToast, showErrorToast } from "../ui/toasts";
import { formatElapsed, useStartingStage } from "../ui/waits";
import { Section, Specimens } from "./specimens";

const SCOPE = "kit";

installNoticeParts({
  ReportThisButton: function ReportThisButton({ look }) {
    const { text } = useI18n();
    return look === "link" ? (
      <BaseButton track="report.this" className={LINK_BUTTON_CLASSES}>
        {text("report.this")}
      </BaseButton>
    ) : (
      <Button variant="ghost" track="report.this">
        {text("report.this")}
      </Button>
    );
  },
});

export function NoticeSpecimens() {
  const { text } = useI18n();
  const [isLifted, setLifted] = useState(false);
  useEffect(() => (isLifted ? liftToasts() : undefined), [isLifted]);
  useEffect(() => {
    pushToast({
      tone: "info",
      scope: SCOPE,
      title: { key: "dictation.download.progress.title" },
      detail: { key: "dictation.download.progress.line", values: { done: "230 MB", size: "574 MB" } },
      progress: { size: 574, downloaded: 230 },
    });
    showErrorToast(
      { key: "newProject.createFailed.title" },
      { scope: SCOPE, detail: { key: "newProject.createFailed.body" }, retry: () => {} },
    );
  }, []);
  const again = { label: text("common.tryAgain"), track: "common.tryAgain", onClick: () => {} } as const;
  return (
    <Section title="Notices">
      <Banner
        tone="error"
        icon="circle-alert"
        title={text("limits.compile.title")}
        detail={text("limits.compile.body", { agent: "Pimbo" })}
        action={{ ...again, variant: "primary" }}
        extra={{
          label: text("common.dismiss"),
          track: "common.dismiss",
          variant: "ghost",
          onClick: () => {},
        }}
      />
      <Banner
        tone="neutral"
        icon="monitor"
        title={text("chat.views.offline.title")}
        detail={text("chat.views.offline.body")}
        action={{ ...again, busy: true }}
      />
      <Banner tone="dashed" icon="info" title={text("limits.changed", { agent: "Pimbo" })} />
      <Specimens name="Lines">
        <StatusStrip icon="info" title={text("settings.notifications.failed.title")} action={again} />
        <LoadingLine role="status">{text("limits.compile.loading")}</LoadingLine>
        <ShieldNote>{text("chat.mode.yoloConfirm.title", { agent: "Pimbo" })}</ShieldNote>
        <Starting />
      </Specimens>
      <Specimens name="Toasts">
        <Button
          variant="secondary"
          track="common.save"
          onClick={() => pushToast({ tone: "success", title: { key: "dictation.download.ready.title" } })}
        >
          success
        </Button>
        <Button
          variant="secondary"
          track="common.save"
          onClick={() =>
            showErrorToast(
              { key: "newProject.saveFailed.title" },
              { detail: { key: "newProject.saveFailed.body" }, retry: () => {} },
            )
          }
        >
          error
        </Button>
        <Button variant="secondary" track="common.save" onClick={showDownload}>
          progress
        </Button>
        <Button variant="secondary" track="common.save" onClick={() => setLifted(!isLifted)}>
          {isLifted ? "lower" : "lift"}
        </Button>
      </Specimens>
      <div className="relative h-illustration-lg rounded-lg border border-subtle">
        <ToastStack scope={SCOPE} />
      </div>
      <ToastStack />
    </Section>
  );
}

function showDownload() {
  const title = { key: "dictation.download.progress.title" } as const;
  const id = pushToast({
    tone: "info",
    title,
    detail: { key: "dictation.download.verifying" },
    progress: null,
  });
  setTimeout(
    () => replaceToast(id, { tone: "success", title: { key: "dictation.download.ready.title" } }),
    2000,
  );
}

function Starting() {
  const { elapsedMs } = useStartingStage(undefined, true);
  return <span className="text-secondary text-small tabular-nums">{formatElapsed(elapsedMs)}</span>;
}
