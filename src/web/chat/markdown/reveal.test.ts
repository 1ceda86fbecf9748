/*
 * Checks how searched words are marked and how the message that was found is set off, both in a
 * text drawn whole and in one drawn in pieces. The whole text goes through `MarkdownContent` to
 * static markup, so parser, step and drawing are tested together.
 */
import { searchTerms } from "@mivo/shared/values/search-words";
import { createElement, Fragment } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { describe, expect, it } from "vitest";
import { MarkdownContent } from "./content";
import { nodeText } from "./markup";
import { revealInPieces, revealSourceRange } from "./reveal";
import { splitSearchWords } from "./search-marks";

describe("searched words", () => {
  // Whole words match whatever their case and accents: "cafe" finds "Café" but not "cafeteria",
  // and "42" does not find "420". A query of signs alone marks nothing.
  it.each([
    ["cafe", "Café, CAFE\u0301 and cafeteria", ["Café", "CAFE\u0301"]],
    ["Naïve test", "a naive TEST tested", ["naive", "TEST"]],
    ["42", "42-7 of 420", ["42"]],
    ["東京", "東京 東京都", ["東京"]],
    ["?! ❤️", "?! ❤️ so", []],
  ])("%s in %s", (query, text, marked) => {
    const runs = splitSearchWords(text, searchTerms(query));
    expect(runs.map(({ value }) => value).join("")).toBe(text);
    expect(runs.filter((run) => run.marked).map(({ value }) => value)).toEqual(marked);
  });
});

describe("the message that was found", () => {
  /** The text with "{" and "}" around the message. */
  const reveal = (marked: string, query = "") => {
    const start = marked.indexOf("{");
    // The "{" is removed as well, which moves everything after it by one. In "One {two} three" the
    // braces stand at 4 and 8, so the range is 4 to 7 in the text that is drawn.
    const end = marked.indexOf("}") - 1;
    const copied: string[] = [];
    const html = renderToStaticMarkup(
      MarkdownContent({
        text: marked.replace(/[{}]/g, ""),
        footnotes: "",
        backReference: "",
        prefix: "",
        localFiles: true,
        steps: [revealSourceRange({ start, end }, searchTerms(query))],
        elements: {
          div: (_, children) => createElement(Fragment, null, "[", children, "]"),
          mark: (_, children) => createElement(Fragment, null, "*", children, "*"),
          code: (node, children) => {
            copied.push(nodeText(node));
            return children;
          },
        },
      }),
    );
    return { html, copied };
  };

  // A list cut in two goes on counting, hence the second `start`. In the last case the paragraph
  // begins before the range, so no block begins inside it and nothing is set off.
  it.each([
    [
      "stands between others",
      "One\n\n{Two\n\nthree\n\n}Four",
      "<p>One</p>[<p>Two</p><p>three</p>]<p>Four</p>",
    ],
    [
      "begins in a list",
      "1. a\n2. b\n{3. c\n4. d\n\nEnd}",
      '<ol start="1"><li>a</li><li>b</li></ol>[<ol start="3"><li>c</li><li>d</li></ol><p>End</p>]',
    ],
    [
      "ends in a quote",
      "{> a\n>\n}> b",
      "[<blockquote><p>a</p></blockquote>]<blockquote><p>b</p></blockquote>",
    ],
    ["has no block of its own", "One {two} three", "<p>One two three</p>"],
  ])("%s", (_, text, html) => {
    expect(reveal(text).html).toBe(html);
  });

  it("has its words marked, and its code copied without marks", () => {
    const { html, copied } = reveal("total\n\n{A **Total**.\n\n```\nthe total = 1\n```\n}", "total");
    expect(html).toBe("<p>total</p>[<p>A <strong>*Total*</strong>.</p><pre>the *total* = 1\n</pre>]");
    expect(copied).toEqual(["the total = 1\n"]);
  });
});

// The pieces begin at 0, 6, 12 and 19. The range from 8 to 19 covers "gins" in the second and all
// of the third, and ends where the fourth begins. Only the third has the word within the range, so
// it alone gets `ref`.
it("leads to the first searched word of a message that is drawn in pieces", () => {
  const ref = { current: null };
  const terms = searchTerms("word");
  expect(
    revealInPieces(["a word", "begins", " a word", "word"], { start: 8, end: 19 }, { terms, ref }),
  ).toEqual([
    undefined,
    { source: { start: 2, end: 6 }, focus: { terms } },
    { source: { start: 0, end: 7 }, focus: { terms, ref } },
    undefined,
  ]);
});
