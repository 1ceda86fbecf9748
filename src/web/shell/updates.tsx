import type { UpdateStatus } from "@mivo/shared/bridge/contract";
import { useEffect, useState } from "react";
import { bridgeOf } from "../device/bridge";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { SETTINGS_ABOUT_HASH } from "../router/hashes";
import { DOWNLOAD_PAGE_URLS } from "../router/homepage";
import { Banner } from "../ui/banner";
import { Button } from "../ui/button";
import { Icon } from "../ui/icon";
import { NavLink } from "../ui/nav-link";
import { SCREEN_BODY_CLASS } from "../ui/page-classes";
import { performUpdate, type UpdateAction, useDesktopUpdate } from "../updates/desktop-update";
import { DesktopDownloadLink } from "../updates/download-link";
import { FailedDownload } from "../updates/failed-download";
import { ManualUpdateNotice } from "../updates/manual-notice";
import { isBuildStale } from "../updates/update-status";
import { FramedPage } from "../window/chrome";
import { IconDisc, ScreenMessage } from "./start-screens";
import { TopNotice } from "./top-notice";

interface Offer {
  readonly title: MessageKey;
  readonly detail: MessageKey;
  readonly action: UpdateAction;
  readonly busy: boolean;
}

/** What an update that can be had is offered with; null while there is none. */
function updateOffer(status: UpdateStatus, pending: boolean): Offer | null {
  const busy = pending || status.state === "downloading" || status.state === "ready";
  const offer = (
    words: "updateReady" | "updateReady.downloading" | "updateReady.installing",
    action: UpdateAction,
  ) => ({ title: `${words}.title`, detail: `${words}.detail`, action, busy }) as const;
  switch (status.state) {
    case "available":
    case "downloading":
      return offer(busy ? "updateReady.downloading" : "updateReady", "download");
    case "ready":
      return offer("updateReady.installing", "install");
    case "failed":
      if (status.stage === "check") return null;
      return offer(pending ? "updateReady.downloading" : "updateReady", status.stage);
    default:
      return null;
  }
}

/** Beside the screens that stand before the app. */
export function UpdateCard() {
  const { status, pending } = useDesktopUpdate();
  const card = updateCard(status, pending);
  return card && <div className="mx-auto w-full max-w-dialog-lg px-space-24 pb-space-16">{card}</div>;
}

function updateCard(status: UpdateStatus, pending: boolean) {
  if (status.state === "failed" && status.downloadUrl !== undefined)
    return <FailedDownload url={status.downloadUrl} pending={pending} />;
  if (status.state === "manual") return <ManualUpdateNotice status={status} pending={pending} banner />;
  const offer = updateOffer(status, pending);
  return offer && <OfferBanner {...offer} />;
}

function OfferBanner({ title, detail, action, busy }: Offer) {
  const { text } = useI18n();
  return (
    <Banner
      tone="neutral"
      icon="circle-arrow-down"
      title={text(title)}
      detail={text(detail)}
      action={{
        label: text(busy ? "updateReady.downloading.action" : "updateReady.download"),
        track: "updateReady.download",
        disabled: busy,
        availableReadOnly: true,
        onClick: () => void performUpdate(action),
      }}
    />
  );
}

/** At the foot of the sidebar; `rail` where that is collapsed. */
export function UpdateBanner({ rail = false }: { readonly rail?: boolean }) {
  const { text } = useI18n();
  const { status, pending } = useDesktopUpdate();
  const url = status.state === "failed" ? status.downloadUrl : undefined;
  const manual = status.state === "manual" ? status : null;
  const offer = status.state === "ready" ? null : updateOffer(status, pending);
  if (!offer && !manual) return null;

  const failedDownload = "updateReady.failed.download" as const;
  const [title, detail] = url
    ? [text(`${failedDownload}.title`), text(`${failedDownload}.detail`)]
    : manual
      ? [text("updateReady.manual.title"), text("updateReady.manual.detail")]
      : [offer ? text(offer.title) : "", offer ? text(offer.detail) : ""];
  const icon = (
    <span className={url ? "text-danger" : "text-accent-text"}>
      <Icon name={url ? "triangle-alert" : "circle-arrow-down"} size={rail ? 18 : 16} />
    </span>
  );
  if (rail)
    return (
      <div role="status" aria-label={title}>
        <NavLink
          href={SETTINGS_ABOUT_HASH}
          track="settings.about.label"
          label={title}
          title={title}
          className="relative flex size-rail-tile items-center justify-center rounded-md hover:bg-raised"
        >
          {icon}
          <span
            className={`absolute top-space-6 right-space-6 size-dot rounded-full ${url ? "bg-danger" : "bg-accent-indicator"}`}
          />
        </NavLink>
      </div>
    );
  if (manual?.attempt === "failed" && !pending)
    return <ManualUpdateNotice status={manual} pending={pending} compact />;
  return (
    <div
      role="status"
      aria-label={title}
      className={`flex flex-col gap-space-8 rounded-lg border p-space-10 text-small ${url ? "border-danger" : "border-accent"}`}
    >
      <p title={detail} className="flex min-w-0 items-center gap-space-8 font-semibold">
        {icon}
        <span className="truncate">{title}</span>
      </p>
      {manual && <ManualUpdateNotice status={manual} pending={pending} compact />}
      {url && <DesktopDownloadLink url={url} />}
      {offer && !url && (
        <Button
          variant="secondary"
          size="sm"
          track="updateReady.download"
          disabled={offer.busy}
          availableReadOnly
          onClick={() => void performUpdate(offer.action)}
        >
          {text(offer.busy ? "updateReady.downloading.action" : "updateReady.download")}
        </Button>
      )}
    </div>
  );
}

/** Our servers no longer speak with this version. */
export function UpdateRequiredScreen() {
  const { text, locale } = useI18n();
  return (
    <FramedPage>
      <ScreenMessage picture={<IconDisc icon="arrow-up" />} title={text("signIn.updateRequired.title")}>
        {bridgeOf()?.features.localHost ? (
          <UpdateRequiredActions />
        ) : (
          <DesktopDownloadLink url={DOWNLOAD_PAGE_URLS[locale]} />
        )}
      </ScreenMessage>
    </FramedPage>
  );
}

function UpdateRequiredActions() {
  const { text, locale } = useI18n();
  const { status, pending } = useDesktopUpdate();
  const page = DOWNLOAD_PAGE_URLS[locale];
  switch (status.state) {
    case "manual":
      return (
        <div className="text-left">
          <ManualUpdateNotice status={status} pending={pending} />
        </div>
      );
    case "disabled":
    case "current":
    case "installed":
      return <DesktopDownloadLink url={page} />;
    case "ready":
      return (
        <p role="status" className={SCREEN_BODY_CLASS}>
          {text("updateReady.installing.title")}
        </p>
      );
  }
  const isFailed = status.state === "failed";
  const isKnown = status.state === "available" || status.state === "downloading";
  const action = isFailed ? status.stage : isKnown ? "download" : "check";
  const busy = pending || status.state === "checking" || status.state === "downloading";
  const idleLabel = action === "check" ? "settings.about.checkUpdates" : "updateReady.download";
  const busyLabel = action === "check" ? "settings.about.checkingUpdates" : "updateReady.downloading.action";
  const label = isFailed ? "updateReady.retry" : idleLabel;
  return (
    <>
      <Button
        variant="primary"
        size="lg"
        track={label}
        busy={busy}
        busyLabel={text(busyLabel)}
        onClick={() => void performUpdate(action)}
      >
        {text(label)}
      </Button>
      {isFailed && <DesktopDownloadLink url={status.downloadUrl ?? page} />}
    </>
  );
}

/** The application was replaced while it ran, and the page is already the new one. */
export function StaleBuildBanner() {
  const { text } = useI18n();
  const [isStale, setIsStale] = useState(false);
  useEffect(() => {
    void isBuildStale().then(setIsStale);
  }, []);
  if (!isStale) return null;
  return (
    <TopNotice>
      <Banner
        tone="neutral"
        icon="triangle-alert"
        title={text("buildStale.title")}
        detail={text("buildStale.detail")}
      />
    </TopNotice>
  );
}
