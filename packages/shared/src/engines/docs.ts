import { ENDPOINTS } from "../bridge/endpoints";
import type { Locale } from "../i18n/locales";

export const DOCS_LOCALE_PATHS: Readonly<Record<Locale, string>> = {
  en: "",
  "nb-NO": "/nb",
  "pt-BR": "/pt-br",
};

export const VIBE_DOCS_ANCHOR = "mistral-vibe";

/** The part of our documentation that tells how to set an AI app up. */
export const engineDocsUrl = (anchor: string, locale: Locale): string =>
  `${ENDPOINTS.docsSite}${DOCS_LOCALE_PATHS[locale]}/ai-engines#${anchor}`;
