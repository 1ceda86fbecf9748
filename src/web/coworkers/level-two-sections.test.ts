/*
 * Checks where parseLevelTwoSections starts a section, and where fenced code or a near-heading
 * stays in the body of the one before.
 */
import { expect, it } from "vitest";
import { parseLevelTwoSections } from "./level-two-sections";

it("finds the sections and leaves what is code inside them", () => {
  // The inner run of three backticks is shorter than the opening four, so it closes nothing and
  // both ## lines stay in the body.
  const fenced = ["````md", "## not a heading", "```", "## nor this", "````"].join("\n");
  const text = `# Ada\nbefore\r\n##  Style \r\nShort answers.\n${fenced}\n\n## Nothing yet\n`;
  expect(parseLevelTwoSections(text)).toEqual([
    { heading: "Style", body: `Short answers.\n${fenced}` },
    { heading: "Nothing yet", body: "" },
  ]);
});

it.each([
  ["no blank", "##Text"],
  ["a deeper heading", "### Text"],
  ["nothing to name it", "##  "],
  ["code within a line", "``` `x`"],
])("takes %s for a line of the section", (_, line) => {
  expect(parseLevelTwoSections(`## A\n${line}\n## B`)).toEqual([
    { heading: "A", body: line.trim() },
    { heading: "B", body: "" },
  ]);
});

it("keeps a fence of tildes open until tildes close it", () => {
  // Only the four tildes close the fence, so ## x is body text and A and B are the two sections.
  expect(parseLevelTwoSections("## A\n  ~~~ `js`\n```\n## x\n~~~~  \n## B")).toHaveLength(2);
});
