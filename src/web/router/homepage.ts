import type { Locale } from "@mivo/shared/i18n/locales";

/** The product's pages for everybody. Set when the page is built. */
export const HOMEPAGE_URL: string = import.meta.env.VITE_MIVO_HOMEPAGE_URL ?? "https://mivo.example";

export const DOWNLOAD_PAGE_URLS: Readonly<Record<Locale, string>> = {
  en: `${HOMEPAGE_URL}/download`,
  "pt-BR": `${HOMEPAGE_URL}/pt-br/download`,
  "nb-NO": `${HOMEPAGE_URL}/nb/download`,
};

export const openHomepage = (open: (url: string) => void): void => open(HOMEPAGE_URL);
