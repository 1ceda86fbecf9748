/** Where a node stands in the markdown, in characters; the end is exclusive. */
export interface SourceRange {
  readonly start: number;
  readonly end: number;
}

export interface MarkupText {
  readonly type: "text";
  readonly value: string;
  readonly source?: SourceRange;
}

export type MarkupTag =
  | `h${1 | 2 | 3 | 4 | 5 | 6}`
  | "p"
  | "blockquote"
  | "pre"
  | "code"
  | "ul"
  | "ol"
  | "li"
  | "input"
  | "a"
  | "img"
  | "hr"
  | "br"
  | "em"
  | "strong"
  | "del"
  | "sup"
  | "mark"
  | "table"
  | "thead"
  | "tbody"
  | "tr"
  | "th"
  | "td"
  | "section"
  | "div";

/** Named as React names them. */
export interface MarkupProperties {
  readonly id?: string;
  readonly className?: string;
  readonly href?: string;
  readonly src?: string;
  readonly alt?: string;
  readonly title?: string;
  readonly start?: number;
  readonly align?: "left" | "right" | "center";
  readonly checked?: boolean;
  readonly "aria-label"?: string;
  readonly "aria-describedby"?: string;
  /** The element holds the message that a search or a link led to. */
  readonly "data-mivo-reveal"?: true;
  /** The element stands for links to files, by the numbers under which they are known. */
  readonly "data-mivo-view"?: string;
}

export interface MarkupElement {
  readonly type: "element";
  readonly tag: MarkupTag;
  readonly properties: MarkupProperties;
  readonly children: readonly MarkupNode[];
  readonly source?: SourceRange;
}

/** A document between the parser and the page. Nodes are never changed, only replaced. */
export type MarkupNode = MarkupElement | MarkupText;

/** Rewrites a parsed document before it is drawn. */
export type MarkupStep = (document: readonly MarkupNode[]) => readonly MarkupNode[];

export function nodeText(node: MarkupNode): string {
  return node.type === "text" ? node.value : node.children.map(nodeText).join("");
}
