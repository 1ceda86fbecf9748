/*
 * Checks which language is read from a line of instructions: known names become a locale tag,
 * others stay as written, and a phrase in mid-sentence gives undefined.
 */
import { expect, it } from "vitest";
import { replyLanguageFromInstructions } from "./reply-language";

it.each([
  ["# Ana\n\n- Reply language: nb\n- Always reply in English", "nb-NO"],
  ["Svarspråk: bokmål", "nb-NO"],
  ["* Idioma da resposta: Português", "pt-BR"],
  ["Sempre responda em pt-BR.", "pt-BR"],
  ["always answer in French, please", "French"],
  ["She told me to always reply in English.", undefined],
  ["Answer quickly.", undefined],
])("reads %j", (text, language) => {
  expect(replyLanguageFromInstructions(text)).toBe(language);
});
