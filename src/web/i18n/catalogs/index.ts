import type { Locale } from "@mivo/shared/i18n/locales";
import { guardLazyImport } from "../../device/app-updated";
import type { EN_CATALOG, MessageKey } from "./en/index";
import type { Translation } from "./join";

export type Catalog = Translation<typeof EN_CATALOG>;

/** The first texts are those that the page may show before it has loaded anything but its start. */
type Part = "first" | "all";

/** Each language is a part of the page by itself, and only the person's own is loaded. */
const SOURCES: Readonly<Record<Locale, Readonly<Record<Part, () => Promise<Catalog>>>>> = {
  en: {
    first: async () => (await import("./en/first")).EN_CATALOG,
    all: async () => (await import("./en/index")).EN_CATALOG,
  },
  "nb-NO": {
    first: async () => (await import("./nb-NO/first")).NB_NO_CATALOG,
    all: async () => (await import("./nb-NO/index")).NB_NO_CATALOG,
  },
  "pt-BR": {
    first: async () => (await import("./pt-BR/first")).PT_BR_CATALOG,
    all: async () => (await import("./pt-BR/index")).PT_BR_CATALOG,
  },
};

const loaded = new Map<Locale, { readonly part: Part; readonly texts: Catalog }>();

/** The text of a key; undefined where `loadTexts` has not read it. */
export const textOf = (key: MessageKey, locale: Locale): string | undefined => loaded.get(locale)?.texts[key];

export function hasTexts(locale: Locale, part: Part = "all"): boolean {
  const known = loaded.get(locale)?.part;
  return known === "all" || known === part;
}

export async function loadTexts(locale: Locale, part: Part = "all"): Promise<void> {
  if (hasTexts(locale, part)) return;
  const texts = await guardLazyImport(SOURCES[locale][part]);
  // More may have come meanwhile.
  if (!hasTexts(locale, part)) loaded.set(locale, { part, texts });
}

/** For tests, which have all texts from the start. */
export function addTexts(locale: Locale, texts: Catalog): Catalog {
  loaded.set(locale, { part: "all", texts });
  return texts;
}
