/*
 * Checks that long texts are cut into pieces that lose nothing and stay as they are while the text
 * grows, and that a piece gets the definitions it needs from elsewhere.
 */
import { expect, it } from "vitest";
import { createTextCutter, definitionsIn, withDefinitions } from "./long-text";

const paragraph = `${"word ".repeat(60)}\n\n`;
/**
 * About 24,000 characters, with empty lines inside the fence where no cut may fall.
 */
const code = `\`\`\`\n${paragraph.repeat(80)}\`\`\`\n\n`;

it("cuts a long text as it grows, between its blocks and each part of it once", () => {
  const text = paragraph.repeat(100) + code + paragraph.repeat(300);
  const cut = createTextCutter();
  let before: readonly string[] = [];
  for (let length = 0; length < text.length; length += 5000) {
    const { settled, rest } = cut(text.slice(0, length), false);
    expect(settled.join("") + rest).toBe(text.slice(0, length));
    expect(settled.slice(0, before.length)).toEqual(before);
    before = settled;
  }
  const { settled, rest } = cut(text, true);
  expect(settled.length).toBeGreaterThan(5);
  expect(rest.length).toBeLessThan(33_000);
  // An odd number of parts means an even number of fences, so no piece ends inside the code.
  for (const piece of settled) expect(piece.split("```").length % 2).toBe(1);
  expect(cut("Another text", true)).toMatchObject({ settled: [], rest: "Another text" });
});

it("gives what cannot be cut a piece of its own, also at the end", () => {
  const text = `Intro\n\n${code}Then\n\n${code}`;
  const { settled, rest } = createTextCutter()(text, true);
  expect([...settled, rest]).toEqual(["Intro\n\n", code, "Then\n\n", code]);
});

it("gives a piece what it names and another one defines", () => {
  const text = "See [One][].\n\n[Two][two]\n\n[one]: /one\n[two]: /two\n";
  expect(withDefinitions("See [One][].\n\n", definitionsIn(text))).toBe("See [One][].\n\n\n\n[one]: /one\n");
});

it("cuts a list without room between its items, and no paragraph in its middle", () => {
  // Of 21,000 characters, three pieces of 6,006 are cut, each at the first item from 6,000 on, and
  // 2,982 are left.
  const list = "- word\n".repeat(3000);
  expect(createTextCutter()(list, true).settled.length).toBeGreaterThan(2);
  const lines = "word after word\n".repeat(3000);
  expect(createTextCutter()(`${lines}\n${paragraph}`, true).settled).toEqual([`${lines}\n`]);
});
