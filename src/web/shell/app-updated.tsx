import { useEffect, useEffectEvent, useState } from "react";
import { type AppUpdateState, useAppUpdateState } from "../device/app-updated";
import { useI18n } from "../i18n/use-i18n";
import { trackErrorShown } from "../telemetry/usage";
import { Banner } from "../ui/banner";
import { reloadForUpdate } from "./app-reload";
import { TopNotice } from "./top-notice";

const COUNTDOWN_SECONDS = 5;

/** Loads the page anew once parts of it are gone because the application was updated. */
export function AppUpdatedReload() {
  const state = useAppUpdateState();
  return state && <UpdatedNotice state={state} />;
}

function UpdatedNotice({ state }: { readonly state: NonNullable<AppUpdateState> }) {
  const { text } = useI18n();
  const [seconds, setSeconds] = useState(COUNTDOWN_SECONDS);
  const [isBusy, setIsBusy] = useState(false);
  const isCounting = state === "countdown";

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

  const label = isCounting ? "app.updated.reloadNow" : "app.updated.reload";
  return (
    <TopNotice>
      <Banner
        tone="neutral"
        icon="info"
        title={text("app.updated.title")}
        detail={isCounting ? text("app.updated.countdown", { seconds }) : text("app.updated.loopGuard")}
        action={{
          label: text(label),
          track: label,
          variant: "primary",
          busy: isBusy,
          availableReadOnly: true,
          onClick: () => void reload(false),
        }}
      />
    </TopNotice>
  );
}
