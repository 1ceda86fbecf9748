import { expect, it } from "vitest";
import { utf8Length } from "../values/utf8";
import {
  chunkPhoneReply,
  type GivenText,
  guessSpeechLocale,
  replyLocale,
  speakableSentences,
} from "./spoken-text";

it.each<[string, string, readonly string[], readonly string[]]>([
  ["a sentence that has not ended", "One. Two", ["One."], ["One.", "Two"]],
  ["a title", "Done. Ask Dr.", ["Done."], ["Done.", "Ask Dr."]],
  ["a number", "Done. It is 3.", ["Done."], ["Done.", "It is 3."]],
  ["a closing bracket", "(It works!)", ["(It works!)"], ["(It works!)"]],
  ["open code", "Now. Run `npm. St", ["Now."], ["Now.", "Run `npm.", "St"]],
  ["an open link", "Now. See [the pla. N", ["Now."], ["Now.", "See [the pla.", "N"]],
  [
    "a link, bold text and code",
    "See [the **plan**](a.md).\nUse `x` now.",
    ["See the plan.", "Use now."],
    [],
  ],
  ["a table's first line", "| a | b", [], []],
  ["no prose", "# Title\n\n```sh\nls\n```\n\n| a |\n|---|\n| b |\n\n> Said.", [], []],
  [
    "an hour and a name",
    "Møtet er kl. 14 hos Mr. Smith. Greit?",
    ["Møtet er kl. 14 hos Mr. Smith.", "Greit?"],
    [],
  ],
  ["a list in a list", "- One.\n  - Two.\n- Three.", ["One.", "Two.", "Three."], []],
])("speaks of %s", (_name, text, growing, final) => {
  expect(speakableSentences(text, false).sentences).toEqual(growing);
  expect(speakableSentences(text, true).sentences).toEqual(final.length > 0 ? final : growing);
});

it.each([
  ["an abbreviation nobody foresaw", "Flyet går tors. 14 fra Bergen. God tur."],
  ["an abbreviation in brackets", "I tidied all (reports, lists, etc.) and moved the rest. Done."],
  ["a list right below a paragraph", "I read it. Two things matter.\n- The contract.\n- The budget.\n\nBye."],
  ["signs that are no markup", "Go to Settings > Privacy, where 3 < 4 [see below]. Then *restart*.\n\nBye."],
  [
    "notes and links of which the end tells",
    "It is[^1] so.[^2] See [the docs][1] now.\n\n[^2]: Yes.\n\n[1]: /a",
  ],
  ["bold sentences and links", "**Done!** See [the plan](a.md). It is `x` **or. So** on."],
  [
    "blocks of all kinds",
    "First:\n\n```\nls. -l\n```\n\n- One. Two.\n- Three\n\n> Said.\n\n# Title\n\nLast.",
  ],
])("says each word of %s once, however it arrives", (_name, text) => {
  const words = (sentences: readonly string[]) => sentences.join(" ").match(/[\p{L}\p{N}]+/gu);
  const all = speakableSentences(text, true).sentences;
  for (const step of [1, 3, 7]) {
    const said: string[] = [];
    let given: GivenText | undefined;
    for (let end = step; end < text.length + step; end += step) {
      const next = speakableSentences(text.slice(0, end), end >= text.length, given);
      given = next.given;
      said.push(...next.sentences);
    }
    expect(words(said)).toEqual(words(all));
    expect(said.join(" ")).not.toMatch(/[*`]/);
  }
});

it("cuts a long text after a blank, never inside a letter", () => {
  expect(chunkPhoneReply("")).toEqual([""]);
  expect(chunkPhoneReply("x".repeat(5000)).map(({ length }) => length)).toEqual([4096, 904]);
  for (const text of [`${"word ".repeat(1500)}end`, "æ😀".repeat(2000), ` ${"x".repeat(4094)}😀 y`]) {
    const chunks = chunkPhoneReply(text);
    expect(chunks.join("")).toBe(text);
    expect(Math.max(...chunks.map(utf8Length))).toBeLessThanOrEqual(4096);
    expect(chunks.filter((chunk) => /\p{Surrogate}/u.test(chunk))).toEqual([]);
  }
  expect(chunkPhoneReply(`${"word ".repeat(1500)}end`)[0]).toMatch(/word $/);
});

it.each([
  ["Would you like this?", "en"],
  ["The the the plan", undefined],
  ["This is what you have, med og til", undefined],
  ["Jeg vet ikke", "nb-NO"],
  ["Isso não está pronto", "pt-BR"],
])("guesses the language of %s", (text, locale) => {
  expect(guessSpeechLocale(text)).toBe(locale);
});

it("speaks in the person's language, then the application's, when a text does not tell", () => {
  expect(replyLocale("Jeg vet ikke", "en", "en")).toBe("nb-NO");
  expect(replyLocale("", undefined, "nb-NO")).toBe("nb-NO");
  expect(replyLocale("", "fr", "nb-NO")).toBe("en");
});
