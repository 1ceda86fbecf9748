import type { Locale } from "@mivo/shared/i18n/locales";
import { EN_CATALOG } from "./catalogs/en/index";
import { addTexts, type Catalog } from "./catalogs/index";
import { NB_NO_CATALOG } from "./catalogs/nb-NO/index";
import { PT_BR_CATALOG } from "./catalogs/pt-BR/index";

/** For tests: whoever imports this has the texts of every language from the start. */
export const PAGE_CATALOGS: Readonly<Record<Locale, Catalog>> = {
  en: addTexts("en", EN_CATALOG),
  "nb-NO": addTexts("nb-NO", NB_NO_CATALOG),
  "pt-BR": addTexts("pt-BR", PT_BR_CATALOG),
};
