/*
 * Runs the language code with catalogs that are loaded on demand: ./testing is left out here, as
 * it would bring the texts of every language from the start. The first test leaves the page in
 * Norwegian, and the second asks for Portuguese, whose texts the first has not requested.
 */
import { afterEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import { hasTexts } from "./catalogs/index";
import { installLanguage, setLanguageChoice } from "./language";
import { loadPart } from "./load-part";
import { getTextLocale } from "./store";

afterEach(() => vi.unstubAllGlobals());

const pageIn = (languages: readonly string[]) =>
  Object.assign(new EventTarget(), {
    navigator: { languages },
    document: { documentElement: { lang: "" } },
  }) as unknown as Window;

it("has all texts of the page's language for whatever is loaded later, also when that changes meanwhile", async () => {
  testPage({ mivo: { setLocale: async () => {} } });
  const storage = { getItem: () => "en", setItem() {} } as unknown as Storage;
  const window = pageIn([]);
  await installLanguage(window, storage);
  expect([hasTexts("en", "first"), hasTexts("en")]).toEqual([true, false]);

  const languages = vi.fn();
  // Records the locale and its texts when the part is ready. The switch below may or may not be
  // done by then, so just the second value is checked.
  const part = loadPart(async () => "part").then(() => languages(getTextLocale(), hasTexts(getTextLocale())));
  setLanguageChoice("nb-NO", storage, window);
  await part;
  expect(languages.mock.lastCall?.[1]).toBe(true);
  await vi.waitFor(() => expect(getTextLocale()).toBe("nb-NO"));
  expect(hasTexts("nb-NO")).toBe(true);
});

it("has them also for the first screen, which is loaded before the page has its first texts", async () => {
  testPage({ mivo: { setLocale: async () => {} } });
  const storage = { getItem: () => null } as unknown as Storage;
  const language = installLanguage(pageIn(["pt-BR"]), storage);
  // installLanguage has set "pt-BR" before its first await, so loadPart asks for that language.
  await loadPart(async () => "screen");
  await language;
  expect([getTextLocale(), hasTexts("pt-BR")]).toEqual(["pt-BR", true]);
});
