/*
 * Turns a markdown text into the markup nodes that the page draws. Definitions are collected
 * first, because a reference may stand before what it refers to; then `block` and `inline` walk
 * the tree and call each other for what is nested. Both share a `DocumentContext`, in which a
 * footnote's place in `cited` is its number. The section of footnotes is built after the body,
 * whose references fill that list.
 */
import { readMarkdown } from "@mivo/shared/values/markdown";
import type * as Markdown from "mdast";
import {
  type MarkupElement,
  type MarkupNode,
  type MarkupProperties,
  type MarkupTag,
  type MarkupText,
  nodeText,
  type SourceRange,
} from "./markup";
import { readNoteOrder } from "./note-order";

export interface FootnoteLabels {
  /** Heading of the footnotes. */
  readonly footnotes: string;
  /** Label of the link back to the text; its first "{n}" stands for the footnote's number. */
  readonly backReference: string;
}

/** The markup of a markdown text. Element ids start with the prefix. */
export function parseMarkdown(
  text: string,
  prefix: string,
  labels: FootnoteLabels,
  read = readMarkdown,
): readonly MarkupNode[] {
  // The tree is read and never changed here, so `read` may hand out one that it keeps for later
  // calls.
  const root = read(text);
  const document: DocumentContext = {
    prefix,
    definitions: new Map(),
    notes: new Map(),
    cited: [],
    hasNotes: true,
  };
  // Comes before everything else, as the order of the footnotes and the references in the body are
  // both looked up in these maps.
  collectDefinitions(root.children, document);
  const order = readNoteOrder((label) => codeIn(document.notes.get(label)));
  if (order) {
    document.hasNotes = order.isHere;
    // Footnotes named by the mark get their numbers before the body is read, so that the pieces of
    // a text agree. With the labels "b a", a piece that refers only to "a" still shows 2. A label
    // without a definition here takes no number.
    for (const label of order.labels) {
      const definition = document.notes.get(label);
      if (definition) document.cited.push({ definition, references: 0 });
    }
  }
  // Must run before `cited` is looked at below, since the references in the body add to it.
  const body = blocks(root.children, document);
  return document.hasNotes && document.cited.length > 0 ? [...body, footnoteSection(document, labels)] : body;
}

/** The code of which a footnote consists. */
function codeIn(note: Markdown.FootnoteDefinition | undefined): string | undefined {
  // Only the very start of the note counts: its first block must be a paragraph, and that must
  // begin with a code span. Anything else, or no note at all, gives undefined.
  const [paragraph] = note?.children ?? [];
  const code = paragraph?.type === "paragraph" ? paragraph.children[0] : undefined;
  return code?.type === "inlineCode" ? code.value : undefined;
}

interface CitedNote {
  readonly definition: Markdown.FootnoteDefinition;
  /**
   * How many references were drawn so far. It numbers their ids and tells how many links lead
   * back.
   */
  references: number;
}

/**
 * What one call of `parseMarkdown` knows of its text. Each call makes its own, so numbers never
 * carry over from one text to another.
 */
interface DocumentContext {
  readonly prefix: string;
  readonly definitions: Map<string, Markdown.Definition>;
  readonly notes: Map<string, Markdown.FootnoteDefinition>;
  /** In the order in which the text first refers to them. */
  readonly cited: CitedNote[];
  /** They stand at the end of this text, not of another piece of it. */
  hasNotes: boolean;
}

/**
 * Definitions count for the whole text wherever they stand, so this goes down into the blocks that
 * can hold them. A footnote is both kept and searched, as it may contain further definitions.
 */
function collectDefinitions(nodes: readonly Markdown.RootContent[], document: DocumentContext) {
  for (const node of nodes) {
    if (node.type === "definition") addFirst(document.definitions, node);
    else if (node.type === "footnoteDefinition") addFirst(document.notes, node);
    if (node.type === "blockquote" || node.type === "footnoteDefinition" || node.type === "listItem")
      collectDefinitions(node.children, document);
    else if (node.type === "list") collectDefinitions(node.children, document);
  }
}

/**
 * Where an identifier is defined twice, the first definition wins, as markdown has it.
 */
function addFirst<T extends Markdown.Association>(found: Map<string, T>, definition: T) {
  if (!found.has(definition.identifier)) found.set(definition.identifier, definition);
}

const textNode = (value: string, source?: SourceRange): MarkupText => ({ type: "text", value, source });

const element = (
  tag: MarkupTag,
  children: readonly MarkupNode[],
  properties: MarkupProperties = {},
  source?: SourceRange,
): MarkupElement => ({ type: "element", tag, properties, children, source });

/**
 * Gives a range only when both ends are known. Nodes made here without one, such as a table's
 * head, have no place in the text.
 */
function sourceOf({ position }: Markdown.Node): SourceRange | undefined {
  const start = position?.start.offset;
  const end = position?.end.offset;
  return start === undefined || end === undefined ? undefined : { start, end };
}

const blocks = (nodes: readonly Markdown.RootContent[], document: DocumentContext): MarkupNode[] =>
  nodes.flatMap((node) => block(node, document));

/**
 * Gives a list because a node may become nothing or several nodes. What is no block here goes on
 * to `inline`, which leaves out the types it does not know.
 */
function block(node: Markdown.RootContent, document: DocumentContext): readonly MarkupNode[] {
  const source = sourceOf(node);
  switch (node.type) {
    case "paragraph":
      return [element("p", inlines(node.children, document), {}, source)];
    case "heading":
      return [element(`h${node.depth}`, inlines(node.children, document), {}, source)];
    case "blockquote":
      return [element("blockquote", blocks(node.children, document), {}, source)];
    case "code":
      return [codeBlock(node, source)];
    case "list":
      return [list(node, document, source)];
    case "table":
      return [table(node, document, source)];
    case "thematicBreak":
      return [element("hr", [], {}, source)];
    // Nobody's text becomes HTML: it is shown as it was written.
    case "html":
      return [element("p", [textNode(node.value, source)], {}, source)];
    // Nothing is drawn where these stand: a definition shows through its references, a footnote in
    // the section at the end.
    case "definition":
    case "footnoteDefinition":
      return [];
    default:
      return inline(node, document);
  }
}

/**
 * The parser's value lacks the line break at the end, which is put back: "a" becomes "a\n", while
 * an empty block stays empty.
 */
function codeBlock({ value, lang }: Markdown.Code, source?: SourceRange): MarkupElement {
  // The class also tells a code block's text from code within a line.
  const code = element("code", [textNode(value === "" ? "" : `${value}\n`)], {
    className: `language-${lang ?? ""}`,
  });
  return element("pre", [code], {}, source);
}

/**
 * One item with blank lines in it makes the whole list loose, so that all its items are spaced
 * alike.
 */
function list(node: Markdown.List, document: DocumentContext, source?: SourceRange): MarkupElement {
  const isLoose = node.spread === true || node.children.some(({ spread }) => spread === true);
  const items = node.children.map((item) => listItem(item, isLoose, document));
  if (!node.ordered) return element("ul", items, {}, source);
  return element("ol", items, { start: node.start ?? 1 }, source);
}

/**
 * In a tight list, the words of a paragraph stand directly in the item: "- a" gives an `li` with
 * the text "a", in a loose list an `li` with a `p` around it.
 */
function listItem(node: Markdown.ListItem, isLoose: boolean, document: DocumentContext): MarkupElement {
  const source = sourceOf(node);
  const children = node.children.flatMap((child) =>
    child.type === "paragraph" && !isLoose ? inlines(child.children, document) : block(child, document),
  );
  // `checked` is a boolean only for tasks. Asking for its type rather than its truth keeps the box
  // of a task that is not done.
  if (typeof node.checked !== "boolean") return element("li", children, {}, source);
  const box = element("input", [], { checked: node.checked });
  const [first, ...rest] = children;
  // The box goes into the first paragraph, if there is one, so that it stands on the same line as
  // the words.
  const withBox =
    first?.type === "element" && first.tag === "p"
      ? [{ ...first, children: [box, ...first.children] }, ...rest]
      : [box, ...children];
  return element("li", withBox, { className: "task-list-item" }, source);
}

function table(node: Markdown.Table, document: DocumentContext, source?: SourceRange): MarkupElement {
  const [head, ...body] = node.children;
  const columns = node.align ?? [];
  // Every row gets this many cells. Under a head of three columns, a row of two is filled up with
  // an empty cell, and a fourth cell is dropped.
  const count = Math.max(columns.length, head?.children.length ?? 0);
  const row = (cells: Markdown.TableRow, tag: "th" | "td") =>
    element(
      "tr",
      Array.from({ length: count }, (_, index) => {
        const align = columns[index] ?? undefined;
        return element(tag, inlines(cells.children[index]?.children ?? [], document), { align });
      }),
      {},
      sourceOf(cells),
    );
  const parts = [
    ...(head ? [element("thead", [row(head, "th")])] : []),
    ...(body.length > 0
      ? [
          element(
            "tbody",
            body.map((cells) => row(cells, "td")),
          ),
        ]
      : []),
  ];
  return element("table", parts, {}, source);
}

const inlines = (nodes: readonly Markdown.PhrasingContent[], document: DocumentContext): MarkupNode[] =>
  withWholeAddresses(nodes.flatMap((node) => inline(node, document)));

/**
 * The scheme must end the text right before the link, and must not be the tail of a longer word or
 * follow a dot.
 */
const SCHEME_BEFORE = /(?<![\w.])(?:mailto|xmpp):$/i;

/** The parser links "ana@example.com" alone where "xmpp:ana@example.com/home" stands. */
function withWholeAddresses(nodes: MarkupNode[]): MarkupNode[] {
  // Nodes are replaced in place and none is added or removed, so the indexes hold during the loop.
  // The array is a fresh one from `inlines`, not part of the parser's tree.
  for (const [index, link] of nodes.entries()) {
    const before = nodes[index - 1];
    if (before?.type !== "text" || link.type !== "element" || link.tag !== "a") continue;
    const [scheme] = SCHEME_BEFORE.exec(before.value) ?? [];
    const address = nodeText(link);
    // Only a link whose words are its own mail address is widened; one with other words keeps its
    // target.
    if (scheme === undefined || link.properties.href !== `mailto:${address}`) continue;
    const after = nodes[index + 1];
    // Only "xmpp:" takes a part after a slash along. It has to end in a word character, so
    // "/home." gives "/home" and leaves the full stop in the text.
    const [rest = ""] =
      (/^x/i.test(scheme) && after?.type === "text" && /^\/[\w@.]*\w/.exec(after.value)) || [];
    const whole = scheme + address + rest;
    nodes[index - 1] = { ...before, value: before.value.slice(0, -scheme.length) };
    nodes[index] = { ...link, properties: { href: encodeTarget(whole) }, children: [textNode(whole)] };
    if (after?.type === "text") nodes[index + 1] = { ...after, value: after.value.slice(rest.length) };
  }
  return nodes;
}

function inline(node: Markdown.RootContent, document: DocumentContext): readonly MarkupNode[] {
  const source = sourceOf(node);
  switch (node.type) {
    case "text":
    case "html":
      return [textNode(node.value, source)];
    case "emphasis":
      return [element("em", inlines(node.children, document), {}, source)];
    case "strong":
      return [element("strong", inlines(node.children, document), {}, source)];
    case "delete":
      return [element("del", inlines(node.children, document), {}, source)];
    case "inlineCode":
      // A line break within a code span counts as a blank. "\r\n" comes first in the pattern, so
      // that it gives one blank and not two.
      return [element("code", [textNode(node.value.replace(/\r\n|\r|\n/g, " "))], {}, source)];
    case "break":
      // `nodeText` gets nothing from a `br`, so the line break beside it keeps the words of two
      // lines apart.
      return [element("br", []), textNode("\n")];
    case "link":
      return [element("a", inlines(node.children, document), linkTarget(node), source)];
    case "image":
      return [element("img", [], imageTarget(node, node.alt), source)];
    case "linkReference": {
      // Without a definition the words stay and only the link is left out; an image in the same
      // case vanishes altogether.
      const definition = document.definitions.get(node.identifier);
      const children = inlines(node.children, document);
      return definition ? [element("a", children, linkTarget(definition), source)] : children;
    }
    case "imageReference": {
      const definition = document.definitions.get(node.identifier);
      return definition ? [element("img", [], imageTarget(definition, node.alt), source)] : [];
    }
    case "footnoteReference":
      return footnoteReference(node, document, source);
    default:
      return [];
  }
}

/**
 * Takes links and definitions alike, as both carry an address and a title.
 */
const linkTarget = ({ url, title }: Markdown.Resource): MarkupProperties => ({
  href: encodeTarget(url),
  title: title ?? undefined,
});

const imageTarget = ({ url, title }: Markdown.Resource, alt?: string | null): MarkupProperties => ({
  src: encodeTarget(url),
  alt: alt ?? "",
  title: title ?? undefined,
});

/** Escapes what cannot stand in an address, and leaves what is escaped already. */
export const encodeTarget = (url: string): string =>
  url.replace(/%(?![0-9a-f]{2})|[^\w!#$%&'()*+,\-./:;=?@~]+/gi, (part) =>
    // Half a surrogate pair has no encoding.
    encodeURIComponent(part.replace(/\p{Surrogate}/gu, "\ufffd")),
  );

/**
 * Numbers a footnote by its place in `cited`, adding it on its first reference. References to a, b
 * and a again show 1, 2 and 1, with ids that end in "fnref-1", "fnref-2" and "fnref-1-2". Without
 * a definition, nothing is drawn.
 */
function footnoteReference(
  node: Markdown.FootnoteReference,
  document: DocumentContext,
  source?: SourceRange,
): readonly MarkupNode[] {
  const definition = document.notes.get(node.identifier);
  if (!definition) return [];
  let index = document.cited.findIndex((note) => note.definition === definition);
  if (index < 0) index = document.cited.push({ definition, references: 0 }) - 1;
  const note = document.cited[index];
  if (!note) return [];
  // Counted before the id is made, because the first reference has to be number 1 there.
  note.references += 1;
  const number = index + 1;
  // The heading exists only where the footnotes stand, so in another piece the link does not name
  // it as its description.
  const link = element("a", [textNode(String(number))], {
    id: referenceId(document.prefix, number, note.references),
    href: `#${document.prefix}fn-${number}`,
    "aria-describedby": document.hasNotes ? footnoteLabelId(document.prefix) : undefined,
  });
  return [element("sup", [link], {}, source)];
}

/**
 * Used for the reference and for the link back to it, which must agree on the id. The first
 * reference goes without a suffix.
 */
const referenceId = (prefix: string, note: number, reference: number) =>
  `${prefix}fnref-${note}${reference > 1 ? `-${reference}` : ""}`;

/** Id of the heading of the footnotes. */
const footnoteLabelId = (prefix: string): string => `${prefix}footnote-label`;

function footnoteSection(document: DocumentContext, labels: FootnoteLabels): MarkupElement {
  const { cited, prefix } = document;
  const items: MarkupElement[] = [];
  // A footnote may refer to further ones, which then follow it.
  for (let index = 0; index < cited.length; index += 1) {
    const note = cited[index];
    if (note) items.push(footnote(index + 1, note, document, labels));
  }
  const heading = element("h2", [textNode(labels.footnotes)], {
    id: footnoteLabelId(prefix),
    className: "sr-only",
  });
  return element("section", [heading, element("ol", items, { start: 1 })]);
}

function footnote(
  number: number,
  note: CitedNote,
  document: DocumentContext,
  { backReference }: FootnoteLabels,
): MarkupElement {
  // The content is read before the links back are counted, so a reference that the footnote makes
  // to itself gets one too.
  const children = blocks(note.definition.children, document);
  const label = backReference.replace("{n}", () => String(number));
  // Without one here, another piece of the text refers to it.
  const backLinks = Array.from({ length: Math.max(1, note.references) }, (_, index) =>
    element("a", [textNode("↩")], {
      href: `#${referenceId(document.prefix, number, index + 1)}`,
      "aria-label": label,
    }),
  ).flatMap((link) => [textNode(" "), link]);
  // Links back join the last paragraph, so that they follow its words on the same line. After any
  // other block, such as a list or code, they stand by themselves.
  const last = children.at(-1);
  const withLinks =
    last?.type === "element" && last.tag === "p"
      ? [...children.slice(0, -1), { ...last, children: [...last.children, ...backLinks] }]
      : [...children, ...backLinks];
  // The target of the `href` that `footnoteReference` builds; both have to form it alike.
  return element("li", withLinks, { id: `${document.prefix}fn-${number}` }, sourceOf(note.definition));
}
