import type { Locale } from "@mivo/shared/i18n/locales";
import { REGION_LOCALE_TAGS } from "@mivo/shared/i18n/region-tags";
import { accountTools } from "@mivo/shared/runtime/protocol/tools/account";
import { reportMainError } from "../process/errors";
import { writeLogLine } from "../process/log";
import type { RecordsRuntime } from "../runtime/records-runtime";

let locale: Locale = "en";

/** The language of the main process's own texts: English until the page names its own. */
export const currentLocale = (): Locale => locale;

export function setCurrentLocale(next: Locale): void {
  locale = next;
}

/** How this computer writes dates and numbers, whatever language the page speaks. */
export interface SystemFormats {
  readonly locale: string;
  readonly timeZone?: string;
  /** A line for the log, which does not stand yet when the formats are read. */
  readonly diagnostic?: string;
}

const DEFAULT_LOCALE = "en-GB";
/** What a log line may show of the system's answer. */
const LOCALE_TAG = /^[a-z]{2,8}(?:[-_][a-z0-9]{1,8}){0,4}$/i;

export function readSystemFormats(
  readFormat: () => { readonly locale: string; readonly timeZone: string },
  preferredLanguages: () => readonly string[],
): SystemFormats {
  let timeZone: string | undefined;
  let diagnostic: string | undefined;
  const readLocale = () => {
    const format = readFormat();
    timeZone = format.timeZone;
    return format.locale;
  };
  const detected = detectSystemLocale(readLocale, preferredLanguages, (line) => {
    diagnostic = line;
  });
  return { locale: detected, ...(timeZone && { timeZone }), ...(diagnostic && { diagnostic }) };
}

export function detectSystemLocale(
  readLocale: () => string,
  preferredLanguages: () => readonly string[],
  log: (line: string) => void = writeLogLine,
): string {
  let input = "os";
  let candidates: readonly string[] = [];
  try {
    candidates = [readLocale()];
  } catch (error) {
    reportMainError(error, { site: "main.system-region.detect" });
    input = "preferred-languages";
    try {
      candidates = preferredLanguages();
    } catch (second) {
      reportMainError(second, { site: "main.system-region.preferred-languages" });
    }
  }
  const found = candidates.map(supportedTag).find((tag) => tag !== undefined);
  const resolved = found ?? DEFAULT_LOCALE;
  const source = found === undefined ? "default" : input;
  if (source !== "os") {
    const reported = JSON.stringify(candidates.slice(0, 10).filter((tag) => LOCALE_TAG.test(tag)));
    log(`[region] source=${source} reported=${reported} resolved=${resolved} input=${input}`);
  }
  return resolved;
}

/** The tag's language, script and region, if this platform writes dates for exactly them. */
function supportedTag(candidate: string): string | undefined {
  try {
    const [tag] = Intl.DateTimeFormat.supportedLocalesOf(candidate);
    const base = tag && new Intl.Locale(tag).baseName;
    return base && REGION_LOCALE_TAGS.includes(base) ? base : undefined;
  } catch {
    // No locale tag at all.
    return undefined;
  }
}

/** Tells the Runtime at each new connection how the person's computer writes dates and numbers. */
export function publishSystemLocale(
  { tools, listen }: Pick<RecordsRuntime, "tools" | "listen">,
  systemLocale: string,
): void {
  const publish = async () => {
    const locale = { system_locale: systemLocale };
    const result = await tools.call(accountTools.app_system_locale, locale, { deferRefusalReport: true });
    if (!result.ok) reportMainError(result.cause, { site: "main.system-region" });
  };
  listen((change) => {
    if (!change) void publish();
  });
}
