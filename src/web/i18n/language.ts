import { windowRequests } from "@mivo/shared/bridge/requests/window";
import { LOCALES, type Locale } from "@mivo/shared/i18n/locales";
import { reportHandledError } from "@mivo/shared/report/handled";
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { z } from "zod";
import { askBridge, bridgeOf } from "../device/bridge";
import { useStore } from "../hooks/use-store";
import { hasTexts, loadTexts } from "./catalogs/index";
import { getTextLocale, setTextLocale } from "./store";

/** "system" takes the language from those that the person prefers in the operating system. */
export const LanguageChoiceSchema = z.enum(["system", ...LOCALES]);
export type LanguageChoice = z.infer<typeof LanguageChoiceSchema>;

export const LANGUAGE_STORAGE_KEY = "mivo.language";

const UI_LOCALE_BY_LANGUAGE: ReadonlyMap<string, Locale> = new Map([
  ["en", "en"],
  ["pt", "pt-BR"],
  ["nb", "nb-NO"],
  ["no", "nb-NO"],
  ["nn", "nb-NO"],
]);

const languageChoiceStore = createExternalStore<LanguageChoice>("system");
let stopFollowing = () => {};

/** The language of ours that serves readers of the given one, or null. */
export function uiLocaleOfTag(tag: string): Locale | null {
  const [language = ""] = tag.toLowerCase().split("-", 1);
  return UI_LOCALE_BY_LANGUAGE.get(language) ?? null;
}

export function uiLocaleFor(choice: LanguageChoice, preferred: readonly string[]): Locale {
  if (choice !== "system") return choice;
  for (const tag of preferred) {
    const locale = uiLocaleOfTag(tag);
    if (locale) return locale;
  }
  return "en";
}

/** The main process words its menus and notifications in the same language. */
async function tellHostLocale(locale: Locale) {
  try {
    // Outside the desktop there may be a bridge without this member.
    await askBridge(bridgeOf(), windowRequests.setLocale, { locale });
  } catch (error) {
    reportHandledError(error, { site: "shell.locale" });
  }
}

const wantedLocale = (window: Window) =>
  uiLocaleFor(languageChoiceStore.getSnapshot(), window.navigator.languages);

/** Changes the page's language as soon as its texts are there: at once, when they are loaded already. */
async function applyLanguage(window: Window, texts: "first" | "all" = "all"): Promise<void> {
  const locale = wantedLocale(window);
  if (!hasTexts(locale, texts)) {
    try {
      await loadTexts(locale, texts);
    } catch (error) {
      // The page stays in the language that it has.
      reportHandledError(error, { site: "shell.language" });
      return;
    }
    if (wantedLocale(window) !== locale) return;
  }
  window.document.documentElement.lang = locale;
  setTextLocale(locale);
  void tellHostLocale(locale);
}

/**
 * Puts the page in the chosen language, before it is first drawn, and follows the system's if that is the choice.
 * Completes when there are texts to draw.
 */
export async function installLanguage(window: Window, storage: Storage): Promise<void> {
  stopFollowing();
  const follow = () => {
    if (languageChoiceStore.getSnapshot() === "system") void applyLanguage(window);
  };
  window.addEventListener("languagechange", follow);
  stopFollowing = () => window.removeEventListener("languagechange", follow);

  const stored = LanguageChoiceSchema.safeParse(storage.getItem(LANGUAGE_STORAGE_KEY));
  languageChoiceStore.set(stored.data ?? "system");
  const before = getTextLocale();
  // What is loaded from now on brings its texts in this language.
  setTextLocale(wantedLocale(window));
  await applyLanguage(window, "first");
  if (!hasTexts(getTextLocale(), "first")) setTextLocale(before);
  await loadTexts(getTextLocale(), "first");
}

export function setLanguageChoice(choice: LanguageChoice, storage: Storage, window: Window) {
  storage.setItem(LANGUAGE_STORAGE_KEY, choice);
  languageChoiceStore.set(choice);
  void applyLanguage(window);
}

export function useLanguageChoice(): LanguageChoice {
  return useStore(languageChoiceStore);
}
