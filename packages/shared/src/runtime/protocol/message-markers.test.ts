/*
 * Checks how blocks that the app puts around a message are recognised and taken off again, from
 * whole messages down to single markers. Each sample joins the block texts below with plain words,
 * and the expectations tell what is left. Blocks count only at the start of a message, and the
 * wish for a language only at its end, so look-alikes within somebody's own words must survive.
 */
import { expect, it } from "vitest";
import {
  BRAINSTORM_GUIDANCE,
  type BrainstormKind,
  brainstormGuidanceOf,
  brainstormOpeningPrompt,
  isBareOpening,
  isLimitContextMessage,
  stripMessageMarkers,
  withBrainstormGuidance,
  withoutReplyLanguage,
  withReplyLanguage,
} from "./message-markers";
import { shownText } from "./message-words";

/**
 * Spelled out instead of built from the exported constants, so that a change to a marker's text
 * fails here.
 */
const thread =
  '<mivo-thread-context>\nMessages in this thread since your last turn\n{"sender":"Ada","text":"hi"}\n</mivo-thread-context>\n\n';
const limits = "<mivo-limit-context>\nNever delete files.\n</mivo-limit-context>\n\n";
const baseline = "<mivo-limit-baseline>\nabc\n</mivo-limit-baseline>\n\n";
const opening = "<mivo-brainstorm-opening>\nGreet them.\n</mivo-brainstorm-opening>";
const { spoken, written } = BRAINSTORM_GUIDANCE;

/**
 * One changed letter makes guidance unknown, because it is compared as a whole text. A second
 * guidance block stays in the message, since the search for one stops after the first. A block
 * without its end stays too, while the complete one before it is still cut off.
 */
const cases: readonly [
  name: string,
  text: string,
  message: string,
  brainstorm: BrainstormKind | null,
  opening: boolean,
][] = [
  ["no block", "Hello\n\n", "Hello\n\n", null, false],
  ["guidance behind other blocks", `${thread}${limits}${spoken}${baseline}Hello`, "Hello", "spoken", false],
  ["only the first guidance", `${written}${spoken}Hello`, `${spoken}Hello`, "written", false],
  ["changed guidance", spoken.replace("Never", "never"), spoken.replace("Never", "never"), null, false],
  ["an unclosed block", `${limits}<mivo-limit-context>\nHello`, "<mivo-limit-context>\nHello", null, false],
  ["a bare opening", opening, "", null, true],
  ["a block in the person's words", `See ${limits}`, `See ${limits}`, null, false],
];

it.each(cases)("strips the leading blocks of a message: %s", (_name, text, message, brainstorm, opened) => {
  expect(stripMessageMarkers(text)).toEqual({ message, brainstorm, opening: opened });
});

it("puts the guidance in front of the message, to be stripped again", () => {
  expect(stripMessageMarkers(withBrainstormGuidance("Hello", "spoken"))).toEqual({
    message: "Hello",
    brainstorm: "spoken",
    opening: false,
  });
});

// In a thread the limits stand behind the thread's own block, so there they are searched for in
// the whole text and not just at its start.
it.each([
  ["by itself", limits, true],
  ["behind guidance", `${spoken}${limits}Hello`, true],
  ["in a thread", `${thread}${limits}Hello`, true],
  ["in the person's words", `See ${limits}`, false],
])("finds changed limits %s", (_name, text, found) => {
  expect(isLimitContextMessage(text)).toBe(found);
});

it("tells an opening from a message that follows one", () => {
  const prompt = brainstormOpeningPrompt("English");
  // The empty text has nothing left either, but no opening was removed from it.
  expect([prompt, `${prompt}Hello`, ""].map(isBareOpening)).toEqual([true, false, false]);
  expect(brainstormGuidanceOf(`${written}Hello`)).toEqual({ kind: "written", message: "Hello" });
  expect(brainstormGuidanceOf(prompt)).toBeNull();
});

it("cuts off the wish for a reply's language", () => {
  expect(withoutReplyLanguage("Hei\n\nReply language: Norwegian")).toBe("Hei");
  // The current wording has a clause after the language, the one above does not; both must go.
  expect(withoutReplyLanguage(withReplyLanguage("Hei", "English"))).toBe("Hei");
  // The first has one line feed where two are needed, the second goes on after the language.
  for (const own of ["Hei\nReply language: Norwegian", "Translate:\n\nReply language: French\n\nBonjour"])
    expect(withoutReplyLanguage(own)).toBe(own);
  const text = "Hei\n\nReply language: Norwegian";
  // The same text keeps its last line when a person is the author, who may have typed it, and
  // loses it when a task is.
  expect([shownText({ text, author: "person" }), shownText({ text, author: "task" })]).toEqual([text, "Hei"]);
});
