import type { Locale } from "@mivo/shared/i18n/locales";
import { REGION_LOCALE_TAGS } from "@mivo/shared/i18n/region-tags";
import { keptPer, localeFormatFingerprint } from "./formats";
import { translate } from "./translate";

/** A region that the person can choose. */
export interface RegionOption {
  /** The tag that is saved. */
  readonly value: string;
  readonly label: string;
  /** All tags that this option stands for; searching looks at them too. */
  readonly tags: readonly string[];
  /** The end of the label, where only the tag tells this option from another. */
  readonly suffix?: string;
}

/** The tags, of all or of those given, for which this platform can format. */
export const supportedRegionTags = (tags: readonly string[] = REGION_LOCALE_TAGS): readonly string[] =>
  Intl.DateTimeFormat.supportedLocalesOf([...tags]);

const regionDisplayNames = keptPer((uiLocale: Locale) => ({
  regions: new Intl.DisplayNames(uiLocale, { type: "region", fallback: "none" }),
  languages: new Intl.DisplayNames(uiLocale, { type: "language", fallback: "none" }),
}));

/** "Norway (Norwegian Bokmål)", or the tag itself where the language of the texts has no name for a part of it. */
export function regionOptionLabel(tag: string, uiLocale: Locale): string {
  const { regions, languages } = regionDisplayNames(uiLocale);
  const locale = new Intl.Locale(tag);
  // "pt" alone means the Portuguese of Brazil.
  const { region } = locale.maximize();
  const country = region && regions.of(region);
  const language = languages.of(locale.language);
  return country && language ? translate("settings.region.option", { country, language }, uiLocale) : tag;
}

const regionVariantLabel = (tag: string, uiLocale: Locale): string =>
  translate("settings.region.variant", { tag }, uiLocale);

/** The label of one tag, as in the list of options. */
export function regionLabel(uiLocale: Locale, tag: string): string {
  const label = regionOptionLabel(tag, uiLocale);
  if (label === tag) return label;
  const { language } = new Intl.Locale(tag);
  const sameLanguage = REGION_LOCALE_TAGS.filter((other) => other.split("-", 1)[0] === language);
  const namesakes = supportedRegionTags(sameLanguage).filter(
    (other) => regionOptionLabel(other, uiLocale) === label,
  );
  const differs = (other: string) => localeFormatFingerprint(other) !== localeFormatFingerprint(tag);
  return namesakes.includes(tag) && namesakes.some(differs)
    ? `${label} ${regionVariantLabel(tag, uiLocale)}`
    : label;
}

/** Which of several tags that format alike is saved: the current one, else the plainest that names a region. */
function regionTagScore(tag: string, current: string): number {
  if (tag === current) return 3;
  const { region, script } = new Intl.Locale(tag);
  if (!region) return 0;
  return script ? 1 : 2;
}

const preferredTag = (tags: readonly string[], current: string): string =>
  tags.reduce((best, tag) => (regionTagScore(tag, current) > regionTagScore(best, current) ? tag : best));

/** All tags for which this platform can format, by the label that they have in common. */
const tagsByLabel = keptPer((uiLocale: Locale) =>
  groupBy(supportedRegionTags(), (tag) => regionOptionLabel(tag, uiLocale)),
);

/** One option for each way of formatting that a country and language have, so that no two options do the same. */
export function regionOptions(uiLocale: Locale, current = "system"): readonly RegionOption[] {
  const options: RegionOption[] = [];
  const labels = tagsByLabel(uiLocale);
  let unlistedLabel: string | undefined;
  if (current !== "system") {
    const label = regionOptionLabel(current, uiLocale);
    if (!labels.get(label)?.includes(current)) {
      unlistedLabel = label;
      options.push({ value: current, label, tags: [current] });
    }
  }
  for (const [label, namesakes] of labels) {
    const variants =
      namesakes.length === 1 ? [namesakes] : [...groupBy(namesakes, localeFormatFingerprint).values()];
    for (const tags of variants) {
      const value = preferredTag(tags, current);
      if (variants.length === 1 && label !== unlistedLabel) {
        options.push({ value, label, tags });
      } else {
        const suffix = regionVariantLabel(value, uiLocale);
        options.push({ value, label: `${label} ${suffix}`, tags, suffix });
      }
    }
  }
  return options;
}

/**
 * Telling hundreds of locales apart takes most of a second. A screen that offers the options has it done ahead,
 * a few milliseconds at a time, until it calls the returned function.
 */
export function prepareRegionOptions(uiLocale: Locale): () => void {
  let waiting: string[] | undefined;
  const work = () => {
    waiting ??= [...tagsByLabel(uiLocale).values()].filter((tags) => tags.length > 1).flat();
    const tag = waiting.pop();
    if (tag === undefined) return;
    localeFormatFingerprint(tag);
    timer = setTimeout(work);
  };
  let timer = setTimeout(work);
  return () => clearTimeout(timer);
}

function groupBy<Value>(values: readonly Value[], keyOf: (value: Value) => string): Map<string, Value[]> {
  const groups = new Map<string, Value[]>();
  for (const value of values) {
    const key = keyOf(value);
    const group = groups.get(key);
    if (group) group.push(value);
    else groups.set(key, [value]);
  }
  return groups;
}
