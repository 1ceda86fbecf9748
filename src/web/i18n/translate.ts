import type { Locale } from "@mivo/shared/i18n/locales";
import { formatMessage, type MessageArguments } from "@mivo/shared/i18n/message-format";
import type { MessageKey } from "./catalogs/en/index";
import { textOf } from "./catalogs/index";

/**
 * The text of a key in one language; counts in it are written as in `formatLocale`, the person's region.
 * Throws for arguments that do not fit the text, and for a text that is not loaded.
 */
export function translate(
  key: MessageKey,
  values: MessageArguments,
  locale: Locale,
  formatLocale: string = locale,
): string {
  const text = textOf(key, locale);
  if (text === undefined) throw new Error(`The text "${key}" is not there in "${locale}"`);
  return formatMessage(text, values, locale, formatLocale);
}
