import type { Locale } from "@mivo/shared/i18n/locales";
import { formatMessage, type MessageArguments } from "@mivo/shared/i18n/message-format";
import type { MessageKey } from "./catalogs/en/index";
import { catalogOf } from "./catalogs/index";

/**
 * The text of a key in one language; counts in it are written as in `formatLocale`, the person's region.
 * Throws for arguments that do not fit the text, and for a language that is not loaded.
 */
export function translate(
  key: MessageKey,
  values: MessageArguments,
  locale: Locale,
  formatLocale: string = locale,
): string {
  const catalog = catalogOf(locale);
  if (!catalog) throw new Error(`The texts in "${locale}" are not loaded`);
  const text: string | undefined = catalog[key];
  if (text === undefined) throw new Error(`No text has the key "${key}"`);
  return formatMessage(text, values, locale, formatLocale);
}
