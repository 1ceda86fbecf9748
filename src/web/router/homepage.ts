import type { Locale } from "@mivo/shared/i18n/locales";

/** The product's pages for everybody. Set when the page is built. */
export const HOMEPAGE_URL: string = import.meta.env.VITE_MIVO_HOMEPAGE_URL ?? "https://mivo.example";

/** One page in each language. */
const translated = (path: string): Readonly<Record<Locale, string>> => ({
  en: `${HOMEPAGE_URL}${path}`,
  "pt-BR": `${HOMEPAGE_URL}/pt-br${path}`,
  "nb-NO": `${HOMEPAGE_URL}/nb${path}`,
});

export const DOWNLOAD_PAGE_URLS = translated("/download");

/** Tells what performance traces hold. */
export const TRACES_PAGE_URLS = translated("/telemetry/#performance-traces");

export const openHomepage = (open: (url: string) => void): void => open(HOMEPAGE_URL);
