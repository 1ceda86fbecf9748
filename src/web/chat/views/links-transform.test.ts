import { expect, it } from "vitest";
import { type MarkupNode, nodeText } from "../markdown/markup";
import { parseMarkdown } from "../markdown/parse";
import { type ViewReferences, viewLinksPlugin } from "./links-transform";

/** The blocks that a text is drawn as: a tag with its words, or the numbers of the files that stand there. */
function blocksOf(text: string) {
  const references: ViewReferences = new Map();
  const labels = { footnotes: "", backReference: "" };
  const source = { projectId: "p", sessionId: "s", seq: 1 };
  const document = viewLinksPlugin(source, references)(parseMarkdown(text, "t-", labels));
  const describe = (node: MarkupNode) => {
    if (node.type === "text") return node.value;
    const { "data-mivo-view": numbers, start } = node.properties;
    return numbers === undefined ? `${node.tag}${start ?? ""}: ${nodeText(node).trim()}` : `[${numbers}]`;
  };
  return { blocks: document.map(describe), entries: [...references.values()].map(({ entry }) => entry) };
}

it.each([
  ["a text around it", "See [it](a.md) now", ["p: See", "[0]", "p: now"]],
  ["neighbours", "[A](a.md)\n\n[B](b.csv)", ["[0 1]"]],
  ["neighbours on lines of one paragraph", "[A](a.md)  \n[B](b.html)", ["[0 1]"]],
  ["one file twice", "[A](a.md)\n\n[Again](a.md)", ["[0]", "[1]"]],
  ["a list that goes on", "1. one\n2. [A](a.md)\n3. three", ["ol1: one", "[0]", "ol3: three"]],
  ["a link that shows nothing", "[Site](https://example.com/a.html)", ["p: Site"]],
])("lifts the files out of %s", (_what, text, blocks) => {
  expect(blocksOf(text).blocks).toEqual(blocks);
});
