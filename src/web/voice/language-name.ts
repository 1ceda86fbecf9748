import type { VoiceLocale } from "@mivo/shared/voice/contract";

/** What a voice's language is called in the page's, without the country. */
export function languageName(locale: VoiceLocale, pageLocale: string): string {
  const [language = locale] = locale.split("-");
  return new Intl.DisplayNames(pageLocale, { type: "language" }).of(language) ?? language;
}
