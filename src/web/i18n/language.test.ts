/*
 * Checks which language a page gets from the stored choice and the system's preferences, and when
 * a later change moves it. Importing ./testing puts the catalogs in place first, so applyLanguage
 * has nothing to wait for and the tests can read the text locale right after a call. The locale
 * store and the followed window are module state that outlasts a test, so a test installs its own
 * window before it checks.
 */
import { installHandledReporter } from "@mivo/shared/report/handled";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testPage } from "../device/testing";
import "./testing";
import { installLanguage, setLanguageChoice } from "./language";
import { getTextLocale } from "./store";

const stored = new Map<string, string>();
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
} as unknown as Storage;

/** A window whose system prefers the given languages. */
function windowWith(...languages: string[]) {
  const window = Object.assign(new EventTarget(), {
    navigator: { languages },
    document: { documentElement: { lang: "" } },
  });
  return window as typeof window & Window;
}

const prefer = (window: Window, ...languages: string[]) => {
  Object.assign(window.navigator, { languages });
  window.dispatchEvent(new Event("languagechange"));
};

const setLocale = vi.fn(async (_request: unknown): Promise<unknown> => undefined);
beforeEach(() => {
  stored.clear();
  testPage({ mivo: { setLocale } });
});
afterEach(() => vi.unstubAllGlobals());

// The first preferred tag whose language is in the map wins, so "nn-NO" beats "en-US".
// "constructor" finds nothing because the lookup is a Map, not a plain object. The stored "de" is
// no valid choice and counts as "system", while a stored "en" overrides the system's "nb".
it.each([
  [["pt-PT"], null, "pt-BR"],
  [["de-DE", "nn-NO", "en-US"], null, "nb-NO"],
  [["de-DE", "constructor"], null, "en"],
  [["NO"], "de", "nb-NO"],
  [["nb"], "en", "en"],
])("a system that prefers %j with the stored choice %s shows %s", (languages, choice, locale) => {
  if (choice) stored.set("mivo.language", choice);
  const window = windowWith(...languages);
  installLanguage(window, storage);
  expect(getTextLocale()).toBe(locale);
  expect(window.document.documentElement.lang).toBe(locale);
  expect(setLocale).toHaveBeenLastCalledWith({ locale });
});

it("follows the system's languages only while the choice is left to it, and only in the latest window", () => {
  const [earlier, window] = [windowWith("en"), windowWith("en")];
  installLanguage(earlier, storage);
  installLanguage(window, storage);
  prefer(window, "pt");
  expect(getTextLocale()).toBe("pt-BR");
  // The second install removed the first window's listener, so this event changes nothing.
  prefer(earlier, "nb");
  expect(getTextLocale()).toBe("pt-BR");

  setLanguageChoice("en", storage, window);
  prefer(window, "nb");
  expect(getTextLocale()).toBe("en");
  expect(stored.get("mivo.language")).toBe("en");
  // The window still prefers "nb" from the ignored event, so going back to "system" takes it up at
  // once.
  setLanguageChoice("system", storage, window);
  expect(getTextLocale()).toBe("nb-NO");
});

it("changes the page's language also where no desktop takes it", async () => {
  const report = vi.fn();
  installHandledReporter(report);
  const window = windowWith("en");
  installLanguage(window, storage);

  testPage({ mivo: {} });
  setLanguageChoice("nb-NO", storage, window);
  expect(getTextLocale()).toBe("nb-NO");
  // A failed request is reported after an await, so the check has to yield first.
  await Promise.resolve();
  expect(report).not.toHaveBeenCalled();

  const refusal = new Error("refused");
  testPage({ mivo: { setLocale: () => Promise.reject(refusal) } });
  setLanguageChoice("pt-BR", storage, window);
  expect(getTextLocale()).toBe("pt-BR");
  await vi.waitFor(() => expect(report).toHaveBeenCalledExactlyOnceWith(refusal, { site: "shell.locale" }));
});
