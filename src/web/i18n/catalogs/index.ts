import type { Locale } from "@mivo/shared/i18n/locales";
import { EN_CATALOG, type MessageKey } from "./en/index";
import { NB_NO_CATALOG } from "./nb-NO/index";
import { PT_BR_CATALOG } from "./pt-BR/index";

export type Catalog = Readonly<Record<MessageKey, string>>;

export const PAGE_CATALOGS: Readonly<Record<Locale, Catalog>> = {
  en: EN_CATALOG,
  "nb-NO": NB_NO_CATALOG,
  "pt-BR": PT_BR_CATALOG,
};
