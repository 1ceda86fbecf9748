import { expect, it } from "vitest";
import { preferredLanguages } from "./languages";

const DEFAULT = [new Intl.PluralRules().resolvedOptions().locale];

it.each([
  [{ LANG: "nb_NO.UTF-8" }, ["nb-NO"]],
  [{ LANG: "en_US.UTF-8", LC_MESSAGES: "pt_BR.UTF-8" }, ["pt-BR"]],
  [{ LANG: "nb_NO.UTF-8", LANGUAGE: "nn:nb_NO:en" }, ["nn", "nb-NO", "en"]],
  [{ LANG: "nb_NO.UTF-8", LC_ALL: "de_DE@euro", LANGUAGE: "" }, ["de-DE"]],
  [{ LANG: "C.UTF-8", LANGUAGE: "nb" }, DEFAULT],
  [{ LANG: "UTF-8" }, DEFAULT],
  [{}, DEFAULT],
])("reads the person's languages from %j", (environment, languages) => {
  expect(preferredLanguages(environment)).toEqual(languages);
});
