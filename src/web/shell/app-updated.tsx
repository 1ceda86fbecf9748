import { useEffect, useEffectEvent, useState } from "react";
import { createPortal } from "react-dom";
import { type AppUpdateState, useAppUpdateState } from "../device/app-updated";
import type { MessageKey } from "../i18n/catalogs/en/index";
import { useI18n } from "../i18n/use-i18n";
import { useAllKept } from "../stores/kept-drafts";
import { trackErrorShown } from "../telemetry/usage";
import { Banner } from "../ui/banner";
import { BaseButton } from "../ui/button";
import { Icon } from "../ui/icon";
import { useHasOpenDialog } from "../ui/top-layer";
import { reloadForUpdate } from "./app-reload";
import { useNoticeSlot } from "./notice-slot";
import { TopNotice } from "./top-notice";

const UPDATE_RESTART_COUNTDOWN = 5;

/** Loads the page anew once parts of it are gone because the application was updated. */
export function AppUpdatedReload() {
  const state = useAppUpdateState();
  return state && <UpdatedNotice state={state} />;
}

function UpdatedNotice({ state }: { readonly state: NonNullable<AppUpdateState> }) {
  const { text } = useI18n();
  const [seconds, setSeconds] = useState(UPDATE_RESTART_COUNTDOWN);
  const [isBusy, setIsBusy] = useState(false);
  // What is typed into a dialog would be gone, so the page waits for its end, or for the person's word.
  const isCounting = !useHasOpenDialog() && state === "countdown";

  async function reload(automatic: boolean) {
    setIsBusy(true);
    await reloadForUpdate(automatic);
    setIsBusy(false);
  }
  const reloadByItself = useEffectEvent(() => void reload(true));
  useEffect(() => trackErrorShown("app.updated.title"), []);
  useEffect(() => {
    if (!isCounting) return;
    const timer = setInterval(() => setSeconds((left) => Math.max(0, left - 1)), 1000);
    return () => clearInterval(timer);
  }, [isCounting]);
  useEffect(() => {
    if (isCounting && seconds === 0) reloadByItself();
  }, [isCounting, seconds]);

  const toReload = useAllKept() ? "app.updated.loopGuard" : "common.notKept";
  const label = isCounting ? "app.updated.reloadNow" : "app.updated.reload";
  return (
    <AppUpdatedBanner
      title={text("app.updated.title")}
      detail={isCounting ? text("app.updated.countdown", { seconds }) : text(toReload)}
      track={label}
      label={text(label)}
      busy={isBusy}
      onReload={() => void reload(false)}
    />
  );
}

interface AppUpdatedBannerProps {
  readonly title: string;
  readonly detail: string;
  readonly track: MessageKey;
  readonly label: string;
  readonly busy: boolean;
  readonly onReload: () => void;
}

/** Stands in the sidebar, and at the top of the window where there is none to be reached. */
function AppUpdatedBanner({ title, detail, track, label, busy, onReload }: AppUpdatedBannerProps) {
  const slot = useNoticeSlot();
  if (slot?.rail)
    return createPortal(
      <div role="status" aria-label={title}>
        <BaseButton
          track={track}
          label={`${title}. ${label}`}
          title={`${title}\n${detail}`}
          busy={busy}
          availableReadOnly
          onClick={onReload}
          className="flex size-rail-tile items-center justify-center rounded-md text-accent-text hover:bg-raised"
        >
          <Icon name="rotate-ccw" size={18} className={busy ? "animate-spin" : ""} />
        </BaseButton>
      </div>,
      slot.element,
    );
  const action = {
    label,
    track,
    variant: "primary",
    busy,
    availableReadOnly: true,
    onClick: onReload,
  } as const;
  const banner = <Banner tone="neutral" icon="info" title={title} detail={detail} action={action} />;
  return slot ? createPortal(banner, slot.element) : <TopNotice>{banner}</TopNotice>;
}
