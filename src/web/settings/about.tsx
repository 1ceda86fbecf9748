/*
 * Draws the about dialog: the app's version with its update control, then links to help and
 * troubleshooting. The version is read once from the desktop and passed down, while the update
 * state comes from a shared store that pressing the button changes. That state decides whether a
 * button, a failed download or a manual update notice appears. Rows for reports, traces and health
 * are left out where the feature is not there.
 */
import { type MouseEvent, useEffect, useId, useRef, useState } from "react";
import { featureOff, readAppVersion } from "../device/bridge";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { openFeedback } from "../report/dialog-state";
import { useTakesReports } from "../report/info";
import { HEALTH_HASH, SETTINGS_REPORT_HASH } from "../router/hashes";
import { HOMEPAGE_URL } from "../router/homepage";
import { Button } from "../ui/button";
import { CloseButton } from "../ui/close-button";
import { DIALOG_TITLE_CLASSES, DialogFrame } from "../ui/dialog";
import { Icon } from "../ui/icon";
import { IconTile } from "../ui/icon-tile";
import type { IconName } from "../ui/icons";
import { useKeptFocus } from "../ui/kept-focus";
import { MascotIllustration } from "../ui/mascot/pictures";
import { NavLink } from "../ui/nav-link";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { SettingsRow } from "../ui/settings-row";
import { getDesktopUpdate, performUpdate, useDesktopUpdate } from "../updates/desktop-update";
import { FailedDownload } from "../updates/failed-download";
import { ManualUpdateNotice } from "../updates/manual-notice";
import { PerformanceTracesRow } from "./traces";
import { updateControl } from "./update-control";

/** How long it stands there that nothing newer was found. */
const UP_TO_DATE_NOTE_MS = 4000;

/** null until it is read, and where there is no desktop to ask. */
export function useAppVersion(): string | null {
  const [version, setVersion] = useState<string | null>(null);
  // Reads once per mount. The void makes the effect return undefined, because React would take a
  // returned promise for a cleanup function.
  useEffect(() => void readAppVersion().then(setVersion), []);
  return version;
}

/** What Mivo is, whether it is up to date, and where help is. */
export function AboutDialog({ onClose }: { readonly onClose: () => void }) {
  const { text } = useI18n();
  const titleId = useId();
  // Shared by the frame, which puts the first focus on it, and the close button it points to.
  const close = useRef<HTMLButtonElement>(null);
  return (
    <DialogFrame labelledBy={titleId} initialFocus={close} onCancel={onClose} gap="16">
      <div className="relative -mx-space-24 -mt-space-24 flex shrink-0 justify-center border-subtle border-b bg-raised pt-space-16">
        <MascotIllustration pose="waveBust" size="md" />
        <div className="absolute top-space-12 right-space-12">
          <CloseButton ref={close} onClick={onClose} />
        </div>
      </div>
      <div className="flex flex-col gap-space-4 text-center">
        <h2 id={titleId} className={DIALOG_TITLE_CLASSES}>
          {text("common.productName")}
        </h2>
        <p className="text-balance text-secondary text-small">{text("settings.about.dialog.story")}</p>
      </div>
      <VersionAndUpdate version={useAppVersion()} />
      <AboutHelpLinks />
    </DialogFrame>
  );
}

const LIST_CLASSES = `${LIST_CARD_CLASSES} overflow-hidden`;

/**
 * With a null version the row falls back to the product name, so it never shows an empty version
 * number. The update state is read here and not passed in, so the caller supplies the version
 * alone.
 */
export function VersionAndUpdate({ version }: { readonly version: string | null }) {
  const { text } = useI18n();
  const { status, pending } = useDesktopUpdate();
  // Kept apart from the update status, which can stay "current" for long: the note belongs only to
  // a check the person has just asked for.
  const [isUpToDate, setIsUpToDate] = useState(false);
  // Takes the note away after 4000 ms. The cleanup stops the timer when the component unmounts, or
  // when the note goes before its time.
  useEffect(() => {
    if (!isUpToDate) return;
    const timer = setTimeout(() => setIsUpToDate(false), UP_TO_DATE_NOTE_MS);
    return () => clearTimeout(timer);
  }, [isUpToDate]);
  // Set only for a failure that comes with a download address. A failure without one stays
  // undefined here and goes through updateControl like the other states.
  const failedDownload = status.state === "failed" ? status.downloadUrl : undefined;
  const button = useRef<HTMLButtonElement>(null);
  // Button and failed download exclude each other: with an address the control is null, so the row
  // has neither caption nor button and FailedDownload below takes over.
  const control = failedDownload === undefined ? updateControl(status, pending, isUpToDate) : null;

  // While it was disabled it could not hold the focus.
  useKeptFocus(control?.disabled, () => button.current);

  // The action type is taken from the control itself, with null removed, so it follows whatever
  // updateControl can return.
  async function press(action: NonNullable<typeof control>["action"]) {
    await performUpdate(action);
    // Reads the store afresh, since the status captured by this render dates from before the
    // check. Only "current" raises the note; if the check ends as "failed" or "manual", the flag
    // is set to false and that state shows itself. Actions other than a check leave the note
    // alone.
    if (action === "check") setIsUpToDate(getDesktopUpdate().status.state === "current");
  }
  return (
    <div className="flex flex-col gap-space-8">
      <div className={LIST_CLASSES}>
        <SettingsRow
          icon="circle-arrow-down"
          label={version === null ? text("common.productName") : text("settings.about.version", { version })}
          detail={
            control?.caption && <span role="status">{text(control.caption.key, control.caption.values)}</span>
          }
        >
          {control && (
            <span aria-live="polite">
              <Button
                variant="secondary"
                size="sm"
                track={control.track}
                ref={button}
                availableReadOnly
                disabled={control.disabled}
                onClick={() => void press(control.action)}
              >
                {text(control.label)}
              </Button>
            </span>
          )}
        </SettingsRow>
      </div>
      {failedDownload !== undefined && (
        <div role="status">
          <FailedDownload url={failedDownload} pending={pending} />
        </div>
      )}
      {status.state === "manual" && <ManualUpdateNotice status={status} pending={pending} banner />}
    </div>
  );
}

/**
 * Without reports, the feedback, report and trace rows all go, which leaves the homepage link and,
 * unless that feature is off, health. The feedback and report rows share one address but differ in
 * what a press does.
 */
function AboutHelpLinks() {
  const takesReports = useTakesReports();
  return (
    <>
      <LinkSection title="settings.about.dialog.help">
        <SettingsLinkRow track="settings.about.help" icon="info" href={HOMEPAGE_URL} external />
        {takesReports && (
          <SettingsLinkRow
            track="report.feedback.title"
            icon="message"
            href={SETTINGS_REPORT_HASH}
            onClick={(event) => {
              // Keeps the link from navigating to its hash, so the feedback dialog opens over the
              // present page. The row is still a real link with an address.
              event.preventDefault();
              void openFeedback();
            }}
          />
        )}
      </LinkSection>
      <LinkSection title="settings.about.dialog.troubleshooting">
        {takesReports && (
          <SettingsLinkRow track="settings.about.report" icon="flag" href={SETTINGS_REPORT_HASH} />
        )}
        {takesReports && <PerformanceTracesRow />}
        {!featureOff("health") && (
          <SettingsLinkRow track="health.title" icon="shield-check" href={HEALTH_HASH} />
        )}
      </LinkSection>
    </>
  );
}

/**
 * The title is a message key, translated inside the section, so callers need no text function for
 * it.
 */
interface LinkSectionProps {
  readonly title: MessageKey;
  readonly children: React.ReactNode;
}

function LinkSection({ title, children }: LinkSectionProps) {
  const { text } = useI18n();
  // Ties the section to its heading for screen readers. useId keeps the two sections of the dialog
  // from sharing an id.
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className="flex flex-col gap-space-8">
      <h3 id={titleId} className="font-semibold text-secondary text-small">
        {text(title)}
      </h3>
      <div className={LIST_CLASSES}>{children}</div>
    </section>
  );
}

interface SettingsLinkRowProps {
  /** Names the row, and its presses are counted by it. */
  readonly track: MessageKey;
  readonly icon: IconName;
  readonly href: string;
  /**
   * Also picks the trailing icon: an external-link sign when true, a chevron when left out.
   */
  readonly external?: boolean;
  /**
   * Gets the raw click event, so a caller can prevent the navigation and do something else
   * instead.
   */
  readonly onClick?: (event: MouseEvent<HTMLAnchorElement>) => void;
}

/** A row of a settings list that leads elsewhere. */
export function SettingsLinkRow({ track, icon, href, external = false, onClick }: SettingsLinkRowProps) {
  const { text } = useI18n();
  return (
    <NavLink
      href={href}
      track={track}
      external={external}
      onClick={onClick}
      className="flex min-h-row items-center gap-space-12 px-space-14 py-space-8 hover:bg-raised focus-visible:-outline-offset-2"
    >
      <IconTile icon={icon} />
      <span className="wrap-anywhere min-w-0 flex-1 font-semibold">{text(track)}</span>
      <Icon name={external ? "external-link" : "chevron-right"} className="text-secondary" />
    </NavLink>
  );
}
