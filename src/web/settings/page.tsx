import { useEffect, useState } from "react";
import { runAccountOperation } from "../account/operations";
import { readAppVersion } from "../device/bridge";
import { EnginesSettings } from "../engines/settings/section";
import { useI18n } from "../i18n/use-i18n";
import { useAccountIdentity, useProfile } from "../stores/account";
import { Avatar } from "../ui/avatar";
import { Button } from "../ui/button";
import { PageTitle } from "../ui/page-chrome";
import { initialOf } from "../ui/page-classes";
import { SegmentedControl } from "../ui/segmented";
import { SettingsRow } from "../ui/settings-row";
import { setTheme, type ThemePreference, useTheme } from "../ui/theme";
import { BelowTitleBar } from "../window/chrome";
import { LanguagePicker } from "./language-picker";

const THEMES: readonly ThemePreference[] = ["system", "light", "dark"];

export function SettingsPage() {
  const { text } = useI18n();
  const { preference } = useTheme();
  return (
    <BelowTitleBar>
      <div className="mx-auto flex w-full max-w-measure flex-col gap-space-24 px-space-32 pt-space-16 pb-space-28 phone:px-space-16">
        <PageTitle title={text("settings.title")} className="font-strong text-title" />
        <AccountCard />
        <EnginesSettings />
        <section
          aria-label={text("settings.preferences.title")}
          className="divide-y divide-subtle rounded-lg border border-subtle bg-surface"
        >
          <SettingsRow icon="sparkles" label={text("settings.appearance.title")}>
            <SegmentedControl
              label={text("settings.appearance.title")}
              track="settings.appearance.title"
              reportValue
              value={preference}
              options={THEMES.map((value) => ({ value, label: text(`settings.appearance.${value}`) }))}
              onChange={(value) => setTheme(value, localStorage, document)}
            />
          </SettingsRow>
          <SettingsRow icon="globe" label={text("settings.language.title")}>
            <LanguagePicker inRow />
          </SettingsRow>
        </section>
        <Version />
      </div>
    </BelowTitleBar>
  );
}

function AccountCard() {
  const { text } = useI18n();
  const { email, picture } = useAccountIdentity();
  const name = useProfile()?.name ?? email ?? "";
  const [isLeaving, setIsLeaving] = useState(false);
  async function signOut() {
    setIsLeaving(true);
    // Once that worked, this page is gone.
    if (!(await runAccountOperation({ op: "signOut" }))) setIsLeaving(false);
  }
  return (
    <section
      aria-label={text("settings.account.title")}
      className="flex flex-wrap items-center gap-space-14 rounded-lg border border-subtle bg-surface p-space-14"
    >
      <Avatar initial={initialOf(name)} size="card" picture={picture} />
      <div className="min-w-0 flex-1">
        <p className="truncate font-semibold">{name}</p>
        {email !== name && <p className="truncate text-secondary text-small">{email}</p>}
      </div>
      <Button
        variant="secondary"
        track="common.signOut"
        availableReadOnly
        busy={isLeaving}
        onClick={() => void signOut()}
      >
        {text("common.signOut")}
      </Button>
    </section>
  );
}

function Version() {
  const { text } = useI18n();
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    void readAppVersion().then(setVersion);
  }, []);
  if (version === null) return null;
  return (
    <p className="text-center text-caption text-secondary">{text("settings.about.version", { version })}</p>
  );
}
