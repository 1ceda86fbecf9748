import { type MarkupElement, type MarkupNode, type MarkupStep, nodeText } from "../markdown/markup";
import { viewEntryFromLink } from "./link";
import type { ViewReference } from "./reference";

/** The message whose links are read. */
export type ViewLinkSource = Pick<ViewReference, "projectId" | "personalChatId" | "sessionId" | "seq">;

/** The references of one text by their numbers, which elements refer to. */
export type ViewReferences = Map<string, ViewReference>;

const numbersOf = (node: MarkupNode): string | undefined =>
  node.type === "element" ? node.properties["data-mivo-view"] : undefined;

function isBlank(node: MarkupNode): boolean {
  if (node.type === "text") return node.value.trim() === "";
  return node.tag === "br" || (node.children.length > 0 && node.children.every(isBlank));
}

/** Lifts the links to files that can be shown out of their paragraphs and lists, into blocks of their own. */
export function viewLinksPlugin(source: ViewLinkSource, references: ViewReferences): MarkupStep {
  function blockOf(link: MarkupElement, entry: string): MarkupElement {
    const { href: path = "" } = link.properties;
    const occurrence = references.size;
    const title = nodeText(link).trim() || entry;
    references.set(String(occurrence), { ...source, entry, path, title, occurrence });
    return {
      type: "element",
      tag: "div",
      properties: { "data-mivo-view": String(occurrence) },
      children: [],
      ...(link.source && { source: link.source }),
    };
  }

  function lift(node: MarkupNode): readonly MarkupNode[] {
    if (node.type === "text") return [node];
    const entry = node.tag === "a" ? viewEntryFromLink(node.properties.href ?? "") : null;
    if (entry !== null) return [blockOf(node, entry)];
    const children = node.children.map(lift);
    return children.flat().some((child) => numbersOf(child) !== undefined) ? cut(node, children) : [node];
  }

  return (document) => groupViewLinks(document.flatMap(lift), references);
}

/** The pieces of an element between the blocks that were lifted out of it. A list goes on counting. */
function cut(element: MarkupElement, children: readonly (readonly MarkupNode[])[]): readonly MarkupNode[] {
  const pieces: MarkupNode[] = [];
  let kept: MarkupNode[] = [];
  let item = element.properties.start ?? 1;
  let first = item;
  const close = () => {
    if (!kept.every(isBlank)) {
      const properties = element.tag === "ol" ? { ...element.properties, start: first } : element.properties;
      pieces.push({ ...element, properties, children: kept });
    }
    kept = [];
  };
  for (const [index, parts] of children.entries()) {
    for (const part of parts) {
      if (numbersOf(part) !== undefined) {
        close();
        pieces.push(part);
      } else {
        if (kept.length === 0) first = item;
        kept.push(part);
      }
    }
    const original = element.children[index];
    if (original?.type === "element" && original.tag === "li") item += 1;
  }
  close();
  return pieces;
}

/** Joins neighbouring blocks into one, unless the text links one of the files several times. */
function groupViewLinks(nodes: readonly MarkupNode[], references: ViewReferences): readonly MarkupNode[] {
  const entries = [...references.values()].map(({ entry }) => entry);
  const isGroupable = (node: MarkupNode) => {
    const entry = references.get(numbersOf(node) ?? "")?.entry;
    return entry !== undefined && entries.indexOf(entry) === entries.lastIndexOf(entry);
  };
  const grouped: MarkupNode[] = [];
  let group: MarkupElement | null = null;
  for (const node of nodes) {
    if (node.type === "element" && isGroupable(node)) {
      if (group) grouped.pop();
      const numbers = [group && numbersOf(group), numbersOf(node)].filter(Boolean).join(" ");
      group = { ...(group ?? node), properties: { "data-mivo-view": numbers } };
      grouped.push(group);
    } else {
      group = null;
      grouped.push(node);
    }
  }
  return grouped;
}
