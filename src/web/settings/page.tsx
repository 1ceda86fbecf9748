/*
 * Renders the settings page as a fixed stack of sections and decides from the route name what
 * stands over it. The plain settings address shows the page alone, the about address adds a
 * dialog, and the report address opens the report dialog once and then gives way to the plain
 * address. The about dialog has no open flag of its own: the footer button navigates to its
 * address, and closing it continues at the plain one.
 */
import { Suspense, useEffect } from "react";
import { ConnectorsSettingsSection } from "../connectors/pages/settings-list";
import { EnginesSettings } from "../engines/settings/section";
import { useI18n } from "../i18n/use-i18n";
import { openReportDialog } from "../report/dialog-state";
import { SETTINGS_ABOUT_HASH, SETTINGS_HASH } from "../router/hashes";
import type { Route } from "../router/parse-route";
import { continueAt, navigate } from "../router/router";
import { Button } from "../ui/button";
import { lazyComponent } from "../ui/lazy-component";
import { MascotMark } from "../ui/mascot/pictures";
import { PageTitle } from "../ui/page-chrome";
import { BelowTitleBar } from "../window/chrome";
import { AccountCard } from "./account-card";
import { PreferencesSection } from "./preferences";

/**
 * The dialog's code sits behind a dynamic import, so the page does not carry it. The Suspense
 * around its use has no fallback, so nothing is shown in its place while it loads.
 */
const AboutDialog = lazyComponent(async () => (await import("./about")).AboutDialog);

interface SettingsPageProps {
  readonly route: Pick<Route, "name">;
}

/** Stays as it is while the address opens and closes what stands over it. */
export function SettingsPage({ route }: SettingsPageProps) {
  const { text } = useI18n();
  const isReport = route.name === "settings-report";
  // Moving on to the plain address turns isReport false, so the effect's next run returns at once.
  // A later visit to the report address turns it true again and opens the dialog anew.
  useEffect(() => {
    if (!isReport) return;
    void openReportDialog();
    // With an address of its own the dialog would open again on the way back.
    continueAt(SETTINGS_HASH);
  }, [isReport]);
  return (
    <BelowTitleBar>
      <div className="mx-auto flex w-full max-w-measure flex-col gap-space-24 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        <PageTitle title={text("settings.title")} className="font-strong text-title" />
        <AccountCard />
        <EnginesSettings />
        <ConnectorsSettingsSection />
        <PreferencesSection />
        <AboutFooter />
      </div>
      {route.name === "settings-about" && (
        <Suspense>
          <AboutDialog onClose={() => continueAt(SETTINGS_HASH)} />
        </Suspense>
      )}
    </BelowTitleBar>
  );
}

function AboutFooter() {
  const { text } = useI18n();
  return (
    <footer className="flex justify-center">
      <Button
        variant="ghost"
        size="sm"
        track="settings.about.label"
        availableReadOnly
        onClick={() => navigate(SETTINGS_ABOUT_HASH)}
      >
        <MascotMark size="sm" />
        {text("settings.about.label")}
      </Button>
    </footer>
  );
}
