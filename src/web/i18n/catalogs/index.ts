import type { Locale } from "@mivo/shared/i18n/locales";
import { guardLazyImport } from "../../device/app-updated";
import type { MessageKey } from "./en/index";

export type Catalog = Readonly<Record<MessageKey, string>>;

/** Each language is a part of the page by itself, and only the person's own is loaded. */
const SOURCES: Readonly<Record<Locale, () => Promise<Catalog>>> = {
  en: async () => (await import("./en/index")).EN_CATALOG,
  "nb-NO": async () => (await import("./nb-NO/index")).NB_NO_CATALOG,
  "pt-BR": async () => (await import("./pt-BR/index")).PT_BR_CATALOG,
};

const loaded = new Map<Locale, Catalog>();

/** The texts of a language; undefined until `loadCatalog` has read them. */
export const catalogOf = (locale: Locale): Catalog | undefined => loaded.get(locale);

export async function loadCatalog(locale: Locale): Promise<void> {
  if (!loaded.has(locale)) addCatalog(locale, await guardLazyImport(SOURCES[locale]));
}

export const addCatalog = (locale: Locale, catalog: Catalog): void => void loaded.set(locale, catalog);
