/*
 * Checks how a growing text is cut for drawing, from single lines up to whole streams. The first
 * tests give the line and block rules fixed inputs. The last ones feed longer and longer prefixes
 * to one splitter, which keeps what has settled between calls, so their order of calls matters.
 */
import { describe, expect, it } from "vitest";
import { closesFence, createStreamSplitter, splitStableHead, splitStreamingTail } from "./streaming";

const TABLE = "| a | b |\n| - | - |\n| 1 | 2 |\n";

describe("splitStreamingTail", () => {
  it.each([
    ["an open code block", "Intro\n\n```ts\nconst", "Intro\n\n", "code"],
    ["a closed one", "```ts\nconst\n```", "```ts\nconst\n```", null],
    ["a fence closed by a shorter run", "````\n```\n", "", "code"],
    ["a backtick fence whose info holds a backtick", "```a`b\ntext", "```a`b\ntext", null],
    [
      "a list item that begins with code",
      "- ```ts\n  const\n  ```\n- Then",
      "- ```ts\n  const\n  ```\n- Then",
      null,
    ],
    ["one whose code is open", "One\n1. ```ts\n   const", "One\n", "code"],
    ["one that ended with its code open", "- ```ts\n  const\n\nThen", "- ```ts\n  const\n\nThen", null],
    ["a table with nothing after it", `Intro\n\n${TABLE}`, "Intro\n\n", "table"],
    ["a table followed by a blank line", `${TABLE}\n`, `${TABLE}\n`, null],
    ["a table in a code block", `\`\`\`\n${TABLE}\`\`\`\n`, `\`\`\`\n${TABLE}\`\`\`\n`, null],
    ["one line that may be a header", "Intro\na | b", "Intro\n", null],
    ["a header and the start of its delimiter row", "Intro\na | b\n-", "Intro\n", null],
    ["two lines that are no table", "a | b\nc | d", "a | b\n", null],
    ["a header without a table", "a | b\ntext", "a | b\ntext", null],
  ])("%s", (_, text, shown, open) => {
    // A last line with a pipe is held back, as the next line may make it a header. A final line
    // break alone does not end a table, but a blank line after it does.
    expect(splitStreamingTail(text)).toEqual({ shown, open });
  });
});

// The closing run may be longer than the opening one, indented by up to three spaces and followed
// by blanks, but not by text.
it("closes a fence with its own character only", () => {
  const opening = { marker: "~~~", info: "" };
  expect(["~~~~", "  ~~~ ", "```", "~~~ ts", "~~"].map((line) => closesFence(line, opening))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});

it("cuts a text where its last block starts, never inside code", () => {
  // The indented line after a blank one starts no new block, since it may belong to a list item
  // above.
  expect(splitStableHead("One\n\nTwo\n\n  two\n\n```\n\ncode\n\nmore\n```")).toEqual({
    head: "One\n\nTwo\n\n  two\n\n",
    tail: "```\n\ncode\n\nmore\n```",
  });
  expect(splitStableHead("One\ntwo")).toEqual({ head: "", tail: "One\ntwo" });
});

describe("a text that arrives in steps", () => {
  const paragraph = `${"word ".repeat(60)}\n\n`;
  const text = `${paragraph.repeat(20)}\`\`\`\n${paragraph.repeat(10)}\`\`\`\n\n${TABLE}\n${paragraph.repeat(20)}`;

  it("is shown whole, in pieces that stay the same", () => {
    const split = createStreamSplitter();
    let before: readonly string[] = [];
    let changed = 0;
    for (let length = 0; length < text.length; length += 50) {
      const { pieces } = split(text.slice(0, length));
      // Only a prefix is expected here, because open code and unfinished tables are held back
      // until they are complete.
      expect(text.startsWith(pieces.join(""))).toBe(true);
      changed += pieces.filter((piece, index) => piece !== before[index]).join("").length;
      before = pieces;
    }
    expect(split(text).pieces.join("")).toBe(text);
    // Were the whole text read at every step, it would be 130 times its length.
    expect(changed / text.length).toBeLessThan(25);
  });

  it("starts again when it is another text", () => {
    const split = createStreamSplitter();
    // These steps go far enough for pieces to settle; a text that does not begin with them must
    // drop them all.
    for (let length = 0; length < text.length; length += 500) split(text.slice(0, length));
    expect(split("Other")).toEqual({ pieces: ["Other"], open: null });
  });
});
