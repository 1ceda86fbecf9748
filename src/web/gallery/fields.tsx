/*
 * Renders the form controls in their resting, filled, disabled, busy and failing forms. Labels
 * come from the translated texts, so the controls change with the language. Controls that can be
 * tried out are bound to local state, and several of them often share one value, so that changing
 * one moves the others. Specimens that must keep their look get a constant value and an empty
 * handler. The values set here are held in component state only and are lost on unmounting.
 */
import { type ReactNode, useRef, useState } from "react";
import { useI18n } from "../i18n/use-i18n";
import { LanguagePicker } from "../settings/language-picker";
import { Button, IconButton } from "../ui/button";
import { Checkbox, optionClass, Radio, RadioGroup } from "../ui/choice";
import { DownloadProgress } from "../ui/download-progress";
import { ComboboxInput, Field, SearchField } from "../ui/field";
import { HiddenFileInput } from "../ui/file-input";
import { Icon } from "../ui/icon";
import { LIST_CARD_CLASSES } from "../ui/page-classes";
import { SegmentedControl } from "../ui/segmented";
import { Select } from "../ui/select";
import { SettingsRow } from "../ui/settings-row";
import { Switch } from "../ui/switch";
import { Section, Specimens } from "./specimens";

/**
 * `Choices` stands outside a `Column` because it brings its own named groups. The other three
 * return several elements without a wrapper, and each of those becomes a cell of the grid around
 * it.
 */
export function FieldSpecimens() {
  return (
    <Section title="Fields">
      <Column>
        <Fields />
      </Column>
      <Choices />
      <Column>
        <Radios />
      </Column>
      <Column>
        <SettingsList />
      </Column>
    </Section>
  );
}

/**
 * The cells are aligned to the top, so a short field next to a tall one keeps its own height
 * instead of being stretched. On a phone the two columns become one.
 */
const Column = ({ children }: { readonly children: ReactNode }) => (
  <div className="grid grid-cols-2 items-start gap-x-space-32 gap-y-space-24 phone:grid-cols-1">
    {children}
  </div>
);

function Fields() {
  const { text } = useI18n();
  const [name, setName] = useState("STRIPE_KEY");
  const [about, setAbout] = useState("");
  // Must be one of the `value` entries in `kinds`, or the select would have no matching option.
  const [kind, setKind] = useState("key");
  // Built on each render and not at module level, because the labels depend on the current
  // language.
  const kinds = [
    { value: "key", label: text("project.secrets.apiKey") },
    { value: "password", label: text("project.secrets.password") },
  ];
  // The first two fields start with the same name, but only the first can be edited. The second
  // keeps its value, so that it goes on matching the name inside its error text. The select and
  // the disabled input share one wrapper and so count as a single cell, which makes four cells in
  // two rows.
  return (
    <>
      <Field
        kind="input"
        label={text("project.secrets.name")}
        help={text("project.secrets.nameHelp")}
        value={name}
        onChange={setName}
        action={
          <Button
            variant="icon"
            inField
            track="coworkers.form.pickAnotherName"
            label={text("coworkers.form.pickAnotherName")}
          >
            <Icon name="shuffle" />
          </Button>
        }
      />
      <Field
        kind="input"
        label={text("project.secrets.name")}
        help={text("project.secrets.nameHelp")}
        error={text("project.secrets.nameTaken", { name: "STRIPE_KEY" })}
        errorRole="alert"
        value="STRIPE_KEY"
        onChange={() => {}}
      />
      <Field
        kind="textarea"
        label={text("report.feedback.what")}
        placeholder={text("report.feedback.body")}
        value={about}
        onChange={setAbout}
      />
      <div className="flex flex-col gap-space-24">
        <Field
          kind="select"
          label={text("project.secrets.use")}
          options={kinds}
          value={kind}
          onChange={setKind}
        />
        <Field kind="input" disabled label={text("coworkers.form.name")} value="Pimbo" onChange={() => {}} />
      </div>
    </>
  );
}

/**
 * Each value is also the last part of a text key, such as `settings.appearance.dark`, so a theme
 * added here needs a text under that name.
 */
const THEMES = ["system", "light", "dark"] as const;

function Choices() {
  const { text } = useI18n();
  const [query, setQuery] = useState("");
  // Shared by the three theme controls, in normal width, full width and with previews. Choosing
  // "dark" in one selects it in all of them, but writes only this state.
  const [theme, setTheme] = useState<(typeof THEMES)[number]>("system");
  const [agreed, setAgreed] = useState(true);
  // Serves both the first state list and the pair of radios. Picking the second option in the list
  // sets "b", which also checks the radio "b", and the other way round.
  const [size, setSize] = useState("a");
  // The size of the latest selection, not a running total: choosing three files and then one shows
  // 1.
  const [files, setFiles] = useState(0);
  // The visible button passes its click on to the hidden file input through this ref, since a
  // browser opens its file chooser from the input. The optional call covers the time when no input
  // is attached and the ref is null.
  const chooser = useRef<HTMLInputElement>(null);
  const themes = THEMES.map((value) => ({ value, label: text(`settings.appearance.${value}`) }));
  // The failing search field names its message by id, so `errorId` and the id of the span after it
  // must stay equal. The last two entries under the radios are bare spans with the option classes,
  // which show the look of a selected and an unselected option without being controls. The first
  // download has 40 of 100 and thus a known share, while the second has no status to work one out
  // from.
  return (
    <>
      <Specimens name="Search">
        <SearchField
          label={text("activity.search.placeholder")}
          value={query}
          onChange={setQuery}
          clearOnEscape
        />
        <SearchField
          label={text("activity.search.placeholder")}
          value="plan"
          onChange={() => {}}
          errorId="search-error"
        />
        <span id="search-error" className="text-danger text-small">
          {text("activity.search.failed")}
        </span>
      </Specimens>
      <Specimens name="Lists">
        <Select label={text("activity.filter.state")} value={size} onChange={setSize} availableReadOnly>
          <option value="a">{text("activity.filter.allStates")}</option>
          <option value="b">{text("status.needsYou")}</option>
        </Select>
        <Select label={text("activity.filter.state")} value="a" onChange={() => {}} disabled>
          <option value="a">{text("activity.filter.allStates")}</option>
        </Select>
        <LanguagePicker inRow />
        <LanguagePicker />
        <ComboboxInput
          track="settings.region.title"
          aria-label={text("settings.region.title")}
          aria-expanded={false}
          placeholder={text("settings.region.title")}
          className="h-control w-tab rounded-md border border-control bg-surface px-space-12 text-small"
        />
      </Specimens>
      <Specimens name="Segments">
        <SegmentedControl
          label={text("settings.appearance.title")}
          options={themes}
          value={theme}
          onChange={setTheme}
        />
        <div className="w-popover max-w-full">
          <SegmentedControl
            label={text("settings.appearance.title")}
            options={themes}
            value={theme}
            onChange={setTheme}
            full
          />
        </div>
      </Specimens>
      <Specimens name="Themes">
        <div className="w-bubble max-w-full">
          <SegmentedControl
            label={text("settings.appearance.title")}
            options={themes}
            value={theme}
            onChange={setTheme}
            previews
          />
        </div>
      </Specimens>
      <Specimens name="Checkboxes">
        <Checkbox checked={agreed} onChange={setAgreed}>
          {text("settings.startAtLogin.label")}
        </Checkbox>
        <Checkbox checked={false} onChange={() => {}}>
          {text("status.archived")}
        </Checkbox>
        <Checkbox checked disabled onChange={() => {}}>
          {text("status.archived")}
        </Checkbox>
      </Specimens>
      <Specimens name="Radios">
        {["a", "b"].map((value) => (
          <Radio
            key={value}
            name="kit-size"
            value={value}
            checked={size === value}
            onChange={() => setSize(value)}
          >
            {value}
          </Radio>
        ))}
        {[true, false].map((selected) => (
          <span key={String(selected)} className={`inline-flex items-center ${optionClass(selected)}`}>
            {text("settings.language.norwegianBokmal")}
          </span>
        ))}
      </Specimens>
      <Specimens name="Files">
        <Button variant="secondary" track="newProject.choose" onClick={() => chooser.current?.click()}>
          {text("newProject.choose")}
        </Button>
        <HiddenFileInput
          ref={chooser}
          label={text("newProject.choose")}
          multiple
          onFiles={(chosen) => setFiles(chosen.length)}
        />
        <output>{files}</output>
      </Specimens>
      <Specimens name="Downloads">
        <div className="w-popover max-w-full">
          <DownloadProgress
            label={text("dictation.download.progress.title")}
            status={{ size: 100, downloaded: 40 }}
          />
        </div>
        <div className="w-popover max-w-full">
          <DownloadProgress label={text("dictation.download.verifying")} />
        </div>
      </Specimens>
    </>
  );
}

function Radios() {
  const { text } = useI18n();
  // Both radio groups read and write this one value, so they always show the same choice in their
  // two layouts.
  const [mode, setMode] = useState<"askFirst" | "enforced">("askFirst");
  // `as const` keeps the two values as literal types, so they fit the type of `mode` and form
  // known text keys such as `limits.mode.enforced`. Only "askFirst" has a `meta` text, which shows
  // an option with one beside an option without.
  const options = (["askFirst", "enforced"] as const).map((value) => ({
    value,
    title: text(value === "askFirst" ? "status.needsYou" : "status.stopped"),
    meta: value === "askFirst" ? text("status.done") : undefined,
    description: text(`limits.mode.${value}`),
  }));
  // The group name has to differ between the two layouts. Radios with the same name in one
  // document form a single group in the browser, so checking one in the cards would uncheck its
  // twin in the flush list. The returned array puts each group into a grid cell of its own.
  return [false, true].map((flush) => (
    <RadioGroup
      key={String(flush)}
      legend={text("settings.preferences.title")}
      name={flush ? "kit-flush" : "kit-cards"}
      options={options}
      value={mode}
      onChange={setMode}
      flush={flush}
    />
  ));
}

function SettingsList() {
  const { text } = useI18n();
  // Shared by three switches: the one in the list, the one that is available read-only and the
  // inline one. Flipping any of them flips all three. It is plain component state and does not
  // touch the setting that the label names.
  const [isOn, setOn] = useState(true);
  // The two outer blocks are the two cells of the surrounding grid: rows inside a list card on the
  // left, switches on their own on the right. The blocked and the waiting switch have constant
  // values and empty handlers, so they keep showing disabled and off, and busy and on. The
  // download size is passed in as finished text, unit included, and is not formatted here.
  return (
    <>
      <div className={LIST_CARD_CLASSES}>
        <SettingsRow icon="globe" label={text("settings.language.title")}>
          <LanguagePicker inRow />
        </SettingsRow>
        <SettingsRow
          icon="mic"
          label={text("dictation.settings.row.title")}
          detail={text("dictation.settings.row.none", { size: "574 MB" })}
        >
          <Button variant="secondary" size="sm" track="dictation.settings.row.download">
            {text("dictation.settings.row.download")}
          </Button>
        </SettingsRow>
        <Switch
          icon="power"
          label={text("settings.startAtLogin.label")}
          checked={isOn}
          onChange={setOn}
          track="settings.startAtLogin.label"
        />
        <Switch
          icon="bell"
          label={text("settings.notifications.title")}
          description={text("settings.notifications.device.blocked")}
          disabledExplanation={text("settings.notifications.blocked.detail")}
          checked={false}
          disabled
          onChange={() => {}}
          track={null}
        />
      </div>
      <div className="flex flex-col gap-space-12">
        <Switch
          label={text("settings.notifications.title")}
          description={text("settings.notifications.device.waiting")}
          checked
          busy
          onChange={() => {}}
          track={null}
        />
        <Switch
          label={text("settings.startAtLogin.label")}
          checked={isOn}
          onChange={setOn}
          availableReadOnly
          track="settings.startAtLogin.label"
        />
        <div className="flex items-center gap-space-12">
          <Switch
            inline
            label={text("settings.startAtLogin.label")}
            checked={isOn}
            onChange={setOn}
            track={null}
          />
          <IconButton icon="ellipsis" label={text("project.secrets.add")} track="project.secrets.add" />
        </div>
      </div>
    </>
  );
}
