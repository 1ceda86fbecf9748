import type { SearchTerms } from "@mivo/shared/values/search-words";
import type { MarkupElement, MarkupNode, MarkupStep, MarkupTag, SourceRange } from "./markup";
import { type FocusLook, type MessageFocus, SEARCH_MARK_CLASS, splitSearchWords } from "./search-marks";

/** The part of a text to set off. */
export interface Reveal {
  readonly source: SourceRange;
  readonly focus: FocusLook;
}

/** The node with its searched words marked. */
export function markSearchTerms(node: MarkupNode, terms: SearchTerms): readonly MarkupNode[] {
  if (terms.size === 0) return [node];
  if (node.type === "element")
    return [{ ...node, children: node.children.flatMap((child) => markSearchTerms(child, terms)) }];
  const runs = splitSearchWords(node.value, terms);
  if (!runs.some(({ marked }) => marked)) return [node];
  return runs
    .filter(({ value }) => value !== "")
    .map(({ value, marked }): MarkupNode => {
      const text: MarkupNode = { type: "text", value };
      if (!marked) return text;
      return { type: "element", tag: "mark", properties: { className: SEARCH_MARK_CLASS }, children: [text] };
    });
}

/** Blocks that may hold the end of one message and the beginning of the next. */
const SPLITTABLE_BLOCK_TAGS: ReadonlySet<MarkupTag> = new Set(["ol", "ul", "blockquote"]);

/** Cuts a block in which the range begins or ends, so that each piece lies within the range or outside. */
export function splitRevealBlock(node: MarkupNode, start: number, end: number): readonly MarkupNode[] {
  const { source } = node;
  if (node.type !== "element" || !source || !SPLITTABLE_BLOCK_TAGS.has(node.tag)) return [node];
  const crosses = (border: number) => source.start < border && border < source.end;
  if (!crosses(start) && !crosses(end)) return [node];

  const sideOf = (position: number) => (position < start ? 0 : position < end ? 1 : 2);
  const runs: { readonly from: number; readonly children: MarkupNode[] }[] = [];
  for (const child of node.children.flatMap((each) => splitRevealBlock(each, start, end))) {
    const run = runs.at(-1);
    const from = child.source?.start;
    if (!run) runs.push({ from: source.start, children: [child] });
    else if (from === undefined || sideOf(from) === sideOf(run.from)) run.children.push(child);
    else runs.push({ from, children: [child] });
  }

  let number = node.properties.start ?? 1;
  return runs.map(({ from, children }, index): MarkupElement => {
    const properties = node.tag === "ol" ? { ...node.properties, start: number } : node.properties;
    number += children.filter((child) => child.type === "element" && child.tag === "li").length;
    return {
      ...node,
      properties,
      children,
      source: { start: from, end: runs[index + 1]?.from ?? source.end },
    };
  });
}

/** Puts what stands in the range into one element, which the page sets off, and marks the searched words in it. */
export const revealSourceRange =
  ({ start, end }: SourceRange, terms: SearchTerms): MarkupStep =>
  (document) => {
    const nodes = document.flatMap((node) => splitRevealBlock(node, start, end));
    const isInside = ({ source }: MarkupNode) =>
      source !== undefined && source.start >= start && source.start < end;
    const first = nodes.findIndex(isInside);
    if (first < 0) return document;
    const behind = nodes.findLastIndex(isInside) + 1;
    const reveal: MarkupElement = {
      type: "element",
      tag: "div",
      properties: { "data-mivo-reveal": true },
      children: nodes.slice(first, behind).flatMap((node) => markSearchTerms(node, terms)),
    };
    return [...nodes.slice(0, first), reveal, ...nodes.slice(behind)];
  };

/** What to set off in each piece of a text that is drawn in pieces; `range` counts from the start of the text. */
export function revealInPieces(
  pieces: readonly string[],
  range: SourceRange,
  { terms, ref }: Pick<MessageFocus, "terms" | "ref">,
): readonly (Reveal | undefined)[] {
  let pieceStart = 0;
  const sources = pieces.map((piece) => {
    const start = Math.max(0, range.start - pieceStart);
    const end = Math.min(piece.length, range.end - pieceStart);
    pieceStart += piece.length;
    return start < end ? { start, end } : null;
  });
  const hasWord = (source: SourceRange | null, index: number) =>
    source !== null &&
    splitSearchWords(pieces[index]?.slice(source.start, source.end) ?? "", terms).some(
      ({ marked }) => marked,
    );
  // The person is led to the first of the words that they searched for.
  const withWord = sources.findIndex(hasWord);
  const led = withWord >= 0 ? withWord : sources.findIndex((source) => source !== null);
  return sources.map((source, index) =>
    source ? { source, focus: index === led ? { terms, ref } : { terms } } : undefined,
  );
}
