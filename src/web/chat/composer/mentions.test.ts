import { describe, expect, it } from "vitest";
import { findMention, mentionQueryAt, mentionsAfterEdit } from "./mentions";

const ana = { id: "ana", offset: 3, length: 4 };

describe("the name that is being typed", () => {
  it.each([
    ["@", 1, { offset: 0, query: "" }],
    ["Hi @Bo", 6, { offset: 3, query: "Bo" }],
    ["Hi @Bo", 5, { offset: 3, query: "B" }],
    ["line\n@Bo", 8, { offset: 5, query: "Bo" }],
    ["@Bo", 0, null],
    ["mail@bo", 7, null],
    ["@Bo is", 6, null],
    ["Hi @Ana", 7, null],
  ])("%j at %i", (text, caret, query) => {
    expect(mentionQueryAt(text, caret, text.includes("@Ana") ? [ana] : [])).toEqual(query);
  });
});

describe("a mention", () => {
  const before = "Hi @Ana!";
  const at = (start: number, end = start) => ({ start, end });
  it.each([
    ["moves with what is typed before it", "Oh Hi @Ana!", at(0), 3, [{ ...ana, offset: 6 }]],
    ["stays when something is typed behind it", "Hi @Ana!?", at(8), 9, [ana]],
    ["goes when its name is changed", "Hi @Anna!", at(6), 7, []],
    ["goes when its last letter is deleted", "Hi @An!", at(7), 6, []],
    ["goes when something is typed over it", "Hi Bo!", at(3, 7), 5, []],
    ["goes when undoing changes it, wherever the caret was", "Hi @Bob!", at(8), 8, []],
    ["goes when no key changed the text", "Hi @Ana! And", null, 12, []],
  ])("%s", (_, after, selection, caret, mentions) => {
    expect(mentionsAfterEdit(before, after, selection, caret, [ana])).toEqual(mentions);
  });

  it("is found in a text as a whole word only", () => {
    const coworker = { id: "ana", name: "Ana" };
    expect(findMention("Hi @Ana", coworker)).toEqual([ana]);
    expect(findMention("Hi @Anabel", coworker)).toEqual([]);
    expect(findMention("Hi@Ana", coworker)).toEqual([]);
  });
});
