import { bench, describe } from "vitest";
import { MarkdownContent } from "./content";
import { createStreamSplitter } from "./streaming";

// An answer of 20,000 characters arrives in 200 steps. A step costs the same whatever has arrived already.

const SECTION = `## A heading

Some **words** and a [link](notes/plan.md), then \`code\` and ${"more words that go on ".repeat(12)}.

- One item
- Another one, which is a little longer

| Name | Value |
| --- | --- |
| one | 1 |

\`\`\`ts
const answer = 42;
\`\`\`

`;
const STEP = 100;
const STEPS = 200;
const answer = SECTION.repeat(Math.ceil((STEP * STEPS) / SECTION.length));

/** Parses what the page would in each step: the pieces that were not there in the last one. */
function createReader(arrived: number) {
  const split = createStreamSplitter();
  let before = split(answer.slice(0, arrived)).pieces;
  return (length: number) => {
    const { pieces } = split(answer.slice(0, length));
    for (const [index, text] of pieces.entries())
      if (text !== before[index])
        MarkdownContent({ text, prefix: "bench-", footnotes: "", backReference: "", localFiles: true });
    before = pieces;
  };
}

describe("50 steps of an answer", () => {
  for (const arrived of [0, 5000, 10_000, 15_000])
    bench(`after ${arrived} characters`, () => {
      const read = createReader(arrived);
      for (let step = 1; step <= 50; step += 1) read(arrived + step * STEP);
    });
});
