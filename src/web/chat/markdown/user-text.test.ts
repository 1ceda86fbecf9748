/*
 * Checks which addresses in a person's text become links, and that quotes are drawn without
 * changing the characters that are copied, apart from breaks between blocks.
 */
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { splitQuotedRuns, trimAutolink, UserBubbleText } from "./user-text";

it.each([
  ["https://example.com/a.", "https://example.com/a"],
  ["https://example.com/a_(b)).", "https://example.com/a_(b)"],
  ["https://example.com/?q=[x]!", "https://example.com/?q=[x]"],
])("links %s without the end of the sentence", (candidate, link) => {
  // In the second case brackets are counted: one more closes than opens, so just the last one is
  // cut off.
  expect(trimAutolink(candidate)).toBe(link);
});

const draw = (text: string) => renderToStaticMarkup(createElement(UserBubbleText, { text }));

it("links no address within code, but one behind a lone backtick", () => {
  expect(
    draw("`https://a.example` and ``https://b.example`` and https://c.example").match(/href="[^"]+"/g),
  ).toEqual(['href="https://c.example"']);
  // A run of backticks without a partner of the same length opens no code.
  expect(draw("a ` https://a.example")).toContain('href="https://a.example"');
});

it("shows quoted lines as one quote, and copies what was typed", () => {
  const text = "Hi\r\n\r\n> one\r\n> two\r\n\r\nYes <b>";
  expect(splitQuotedRuns(text).map(({ start, end, quote }) => [text.slice(start, end), quote])).toEqual([
    ["Hi", false],
    ["> one\r\n> two", true],
    ["Yes <b>", false],
  ]);
  const html = draw(text);
  expect(html.match(/<blockquote/g)).toHaveLength(1);
  expect(html).toContain("Yes &lt;b&gt;");
  // Tags go before the entities are decoded, or the typed <b> would be removed as well. The hidden
  // quote marks remain, as they are text.
  const copied = html
    .replace(/<[^>]+>/g, "")
    .replaceAll("&gt;", ">")
    .replaceAll("&lt;", "<");
  // Each block begins on a line of its own.
  expect(copied).toBe("Hi\r\n> one\r\n> two\r\nYes <b>");
});
