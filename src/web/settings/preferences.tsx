/*
 * Builds the preference rows of the settings page, each reading its value from a hook and writing
 * it back through a save helper. Controls hold no copy of a stored value: a change goes to the
 * helper, and the control shows whatever its hook reports next. Plain rows leave the news of a
 * failed save to a toast, whereas the advanced rows sit in a dialog and show a line there instead.
 * Choosing the yolo mode is the one path with a step between, since it must be confirmed before
 * anything is saved.
 */
import type { SessionMode } from "@mivo/shared/runtime/protocol/enums";
import { type ReactNode, useId, useState } from "react";
import { useEnterKeyMode } from "../chat/composer/send-key";
import { featureOff, isAlphaBuild } from "../device/bridge";
import { useI18n } from "../i18n/use-i18n";
import { allowYolo } from "../runtime/folders";
import { useSettings } from "../stores/records";
import { saveStartAtLogin, useLoginItemFailed } from "../tasks/start-at-login";
import { ConfirmDialog } from "../ui/dialog";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { SegmentedControl } from "../ui/segmented";
import { Select } from "../ui/select";
import { SettingsDialogRow } from "../ui/settings-dialog";
import { SettingsRow } from "../ui/settings-row";
import { Switch } from "../ui/switch";
import { setTheme, THEME_PREFERENCES, useTheme } from "../ui/theme";
import { VoiceModelRow } from "../voice/voice-model-row";
import { ArchivedProjectsRow } from "./archived-projects";
import { changeSettings, changeSettingsOrTell } from "./change";
import { MoveToStableOffer } from "./channel-move";
import { DictationModelSetting } from "./dictation-model";
import { LanguagePicker } from "./language-picker";
import { NotificationsSetting } from "./notifications";
import { RegionPicker } from "./region-picker";
import { SettingsSaveFailedLine, settingsSaveToast } from "./save-notice";
import { useTracePreference } from "./traces";
import { WebAccessRow } from "./web-access";

/** How Mivo looks and behaves for this person. */
export function PreferencesSection() {
  // A row whose feature is off is not mounted at all, so its hooks do not run either. This holds
  // for the start at login row and for the whole advanced dialog.
  const { text } = useI18n();
  return (
    <>
      <AppearanceSetting />
      <HeadedSection title={text("settings.preferences.title")}>
        <div className={LIST_CARD_CLASSES}>
          <SettingsRow icon="globe" label={text("settings.language.title")}>
            <LanguagePicker inRow />
          </SettingsRow>
          <SettingsRow icon="clock" label={text("settings.region.title")}>
            <RegionPicker />
          </SettingsRow>
          <EnterKeySetting />
          <DictationModelSetting />
          <VoiceModelRow />
          <DensitySetting />
          <NotificationsSetting />
          {!featureOff("loginItem") && <StartAtLoginSetting />}
          <WebAccessRow />
          <ArchivedProjectsRow />
          {!featureOff("engineSettings") && (
            <SettingsDialogRow message="settings.advanced.title" icon="shield" width="wide">
              <AdvancedSettings />
            </SettingsDialogRow>
          )}
        </div>
      </HeadedSection>
    </>
  );
}

interface HeadedSectionProps {
  readonly title: string;
  readonly children: ReactNode;
}

/**
 * The generated id ties the section to its heading, so assistive technology names the region by
 * the visible title. Two of these sections stand on the page at once, and a fixed id would clash.
 */
function HeadedSection({ title, children }: HeadedSectionProps) {
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className="flex flex-col gap-space-8">
      <h2 id={titleId} className="font-semibold text-secondary text-small">
        {title}
      </h2>
      {children}
    </section>
  );
}

function AppearanceSetting() {
  const { text } = useI18n();
  // The theme does not go through the settings record like the rows below: setTheme is handed
  // localStorage and the document directly, so there is no save result to report here.
  const { preference } = useTheme();
  const title = text("settings.appearance.title");
  return (
    <HeadedSection title={title}>
      <SegmentedControl
        label={title}
        track="settings.appearance.title"
        reportValue
        previews
        value={preference}
        options={THEME_PREFERENCES.map((value) => ({ value, label: text(`settings.appearance.${value}`) }))}
        onChange={(value) => setTheme(value, localStorage, document)}
      />
    </HeadedSection>
  );
}

/**
 * Whatever the select reports other than "newline" is saved as "send", so the record receives one
 * of exactly these two values.
 */
function EnterKeySetting() {
  const { text } = useI18n();
  const label = text("settings.enterKey.title");
  return (
    <SettingsRow icon="keyboard" label={label}>
      <Select
        label={label}
        track="settings.enterKey.title"
        reportValue
        look="raised"
        value={useEnterKeyMode()}
        onChange={(value) =>
          void changeSettingsOrTell({ enter_key: value === "newline" ? "newline" : "send" })
        }
      >
        <option value="send">{text("settings.enterKey.send")}</option>
        <option value="newline">{text("settings.enterKey.newline")}</option>
      </Select>
    </SettingsRow>
  );
}

/**
 * A switch knows only on and off, so the two densities are mapped both ways: on is stored as
 * "compact" and off as "comfortable". Any stored value other than "compact" shows as off.
 */
function DensitySetting() {
  const { text } = useI18n();
  return (
    <Switch
      icon="rows"
      label={text("settings.density.compact")}
      track="settings.density.compact"
      checked={useSettings().display_density === "compact"}
      onChange={(compact) =>
        void changeSettingsOrTell({ display_density: compact ? "compact" : "comfortable" })
      }
    />
  );
}

function StartAtLoginSetting() {
  const { text } = useI18n();
  // The save helper takes the whole current record along with the new value, which is why it is
  // not picked apart here.
  const settings = useSettings();
  // Two kinds of failure are told apart: this flag puts a lasting description under the switch,
  // while the result of the save itself goes to the toast.
  const hasFailed = useLoginItemFailed();
  return (
    <Switch
      icon="power"
      label={text("settings.startAtLogin.label")}
      description={hasFailed && text("skills.login.failed")}
      track="settings.startAtLogin.label"
      checked={settings.start_at_login}
      onChange={async (value) => settingsSaveToast(await saveStartAtLogin(settings, value))}
    />
  );
}

/**
 * Being a component of its own keeps the trace preference hook, which sends a request when
 * mounted, from running outside an alpha build.
 */
function AlphaRow() {
  const { saved } = useTracePreference();
  // Until the first answer arrives saved is null, so the comparison yields false and the offer
  // starts as not stayed. Both the choice "stay" and running traces are needed for true.
  return <MoveToStableOffer stayed={saved?.alpha_choice === "stay" && saved.tracing_while_alpha === true} />;
}

function AdvancedSettings() {
  const { text } = useI18n();
  const { default_mode, continue_after_limits } = useSettings();
  // True while the yolo confirmation is open. The select keeps showing default_mode meanwhile, so
  // cancelling needs no rollback: nothing has been changed yet.
  const [asks, setAsks] = useState(false);
  // Shared by the mode select and the switch below it. Each finished save overwrites it, so a
  // success in one also clears the failure line left by the other.
  const [hasFailed, setHasFailed] = useState(false);
  const label = text("settings.advanced.defaultMode");

  // Both modes are saved here: "auto" straight from the select, "yolo" only from the confirm
  // button. A new caller that passes "yolo" would skip the question.
  async function saveMode(mode: SessionMode) {
    // Closes the question before the save begins, so it cannot be confirmed a second time while
    // the first save is under way. For "auto" it is closed already and this changes nothing.
    setAsks(false);
    const isSaved = await changeSettings({ default_mode: mode });
    // The Runtime reads this computer's rules anew for it.
    if (isSaved && mode === "yolo") await allowYolo();
    setHasFailed(!isSaved);
  }
  return (
    <>
      <div className={LIST_CARD_CLASSES}>
        <SettingsRow icon="shield-check" label={label}>
          <Select
            label={label}
            track="settings.advanced.defaultMode"
            reportValue
            look="raised"
            value={default_mode}
            onChange={(value) => (value === "yolo" ? setAsks(true) : void saveMode("auto"))}
          >
            <option value="auto">{text("chat.mode.auto")}</option>
            <option value="yolo">{text("chat.mode.yolo")}</option>
          </Select>
        </SettingsRow>
        <Switch
          icon="clock"
          label={text("settings.advanced.continueAfterLimits")}
          track="settings.advanced.continueAfterLimits"
          checked={continue_after_limits}
          onChange={async (on) => setHasFailed(!(await changeSettings({ continue_after_limits: on })))}
        />
        {isAlphaBuild() && <AlphaRow />}
      </div>
      {hasFailed && <SettingsSaveFailedLine />}
      <ConfirmDialog
        open={asks}
        title={text("settings.advanced.yoloConfirmTitle")}
        body={text("settings.advanced.yoloConfirmBody")}
        cancelLabel={text("common.cancel")}
        cancelTrack="common.cancel"
        confirmLabel={text("settings.advanced.yoloConfirm")}
        confirmTrack="settings.advanced.yoloConfirm"
        onCancel={() => setAsks(false)}
        onConfirm={() => void saveMode("yolo")}
      />
    </>
  );
}
