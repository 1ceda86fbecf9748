import type { Locale } from "@mivo/shared/i18n/locales";
import { guardLazyImport } from "../../device/app-updated";
import type { EN_CATALOG, MessageKey } from "./en/index";
import { joinTables, type Translation } from "./join";
import { moduleTexts } from "./modules";

export type Catalog = Readonly<Record<MessageKey, string>>;
type LanguageTexts = Translation<typeof EN_CATALOG>;

/** Each language is a part of the page by itself, and only the person's own is loaded. */
const SOURCES: Readonly<Record<Locale, () => Promise<LanguageTexts>>> = {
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

/** Gives the language's texts, together with those of single modules. */
export function addCatalog(locale: Locale, texts: LanguageTexts): Catalog {
  const catalog = joinTables(texts, ...moduleTexts(locale)) as Catalog;
  loaded.set(locale, catalog);
  return catalog;
}
