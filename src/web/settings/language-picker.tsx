import type { MessageKey } from "../i18n/catalogs/en/index";
import type { LanguageChoice } from "../i18n/language";
import { LanguageChoiceSchema, setLanguageChoice, useLanguageChoice } from "../i18n/language";
import { useI18n } from "../i18n/use-i18n";
import { Select } from "../ui/select";

/** Each language is named in itself, so that whoever cannot read the page finds theirs. */
const NAMES: Readonly<Record<LanguageChoice, MessageKey>> = {
  system: "settings.language.system",
  en: "settings.language.english",
  "pt-BR": "settings.language.portugueseBrazil",
  "nb-NO": "settings.language.norwegianBokmal",
};

interface LanguagePickerProps {
  /** Stands among the controls of a settings row, not at the edge of a screen. */
  readonly inRow?: boolean;
}

export function LanguagePicker({ inRow = false }: LanguagePickerProps) {
  const { text } = useI18n();
  return (
    <Select
      value={useLanguageChoice()}
      onChange={(value) => setLanguageChoice(LanguageChoiceSchema.parse(value), localStorage, window)}
      label={text("settings.language.title")}
      track="settings.language.title"
      reportValue
      availableReadOnly
      look={inRow ? "raised" : "quiet"}
      icon={inRow ? undefined : "globe"}
    >
      {LanguageChoiceSchema.options.map((choice) => (
        <option key={choice} value={choice} lang={choice === "system" ? undefined : choice}>
          {text(NAMES[choice])}
        </option>
      ))}
    </Select>
  );
}
