import type { Locale } from "@mivo/shared/i18n/locales";

let locale: Locale = "en";

/** The language of the main process's own texts: English until the page names its own. */
export const currentLocale = (): Locale => locale;

export function setCurrentLocale(next: Locale): void {
  locale = next;
}
