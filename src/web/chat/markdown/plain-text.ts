import { readMarkdown } from "@mivo/shared/values/markdown";
import { inOneLine } from "@mivo/shared/values/one-line";
import type { Nodes } from "mdast";

/** The words of a markdown text, each block on a line of its own. */
export const markdownPlainText = (markdown: string): string => plainText(readMarkdown(markdown));

function plainText(node: Nodes): string {
  switch (node.type) {
    case "footnoteReference":
    case "footnoteDefinition":
    case "thematicBreak":
      return "";
    case "break":
      return "\n";
    case "image":
    case "imageReference":
      return node.alt ?? "";
  }
  if ("children" in node) return node.children.map(plainText).join(separatorIn(node));
  return "value" in node ? node.value : "";
}

function separatorIn({ type }: Nodes): string {
  switch (type) {
    case "paragraph":
    case "heading":
    case "emphasis":
    case "strong":
    case "delete":
    case "link":
    case "linkReference":
    case "tableCell":
      return "";
    case "tableRow":
      return " ";
    default:
      return "\n";
  }
}

/** The first line that says something, without markup; empty when none does. */
export function markdownFirstLine(markdown: string): string {
  const lines = markdownPlainText(markdown).split("\n");
  return lines.map(inOneLine).find((line) => line !== "") ?? "";
}
