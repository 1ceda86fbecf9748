/*
 * Builds the message that tells a coworker what came of its proposals: the names set up, then
 * those left open, each as a bulleted block under a heading in the given language.
 */
import type { Locale } from "@mivo/shared/i18n/locales";

const WORDS: Readonly<Record<Locale, { readonly done: string; readonly open: string }>> = {
  en: { done: "I approved your suggestions. Set up:", open: "Not set up:" },
  "nb-NO": { done: "Jeg godkjente forslagene dine. På plass:", open: "Ikke på plass:" },
  "pt-BR": { done: "Aprovei suas sugestões. Configurado:", open: "Não configurado:" },
};

const list = (heading: string, names: readonly string[]): string =>
  names.length === 0 ? "" : [heading, ...names.map((name) => `- ${name}`)].join("\n");

/** What the person lets the coworker know of its proposals. */
export function outcomeText(locale: Locale, done: readonly string[], open: readonly string[]): string {
  const words = WORDS[locale];
  // An empty list gives an empty text, which is dropped here so that no blank lines stand before
  // or after the other block.
  return [list(words.done, done), list(words.open, open)].filter((text) => text !== "").join("\n\n");
}
