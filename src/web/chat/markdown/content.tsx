import type { LocalHrefKind } from "@mivo/shared/report/breadcrumbs";
import type { readMarkdown } from "@mivo/shared/values/markdown";
import { createElement, Fragment, type ReactNode } from "react";
import type { MarkupElement, MarkupNode, MarkupStep, MarkupTag } from "./markup";
import { type FootnoteLabels, parseMarkdown } from "./parse";

// The markdown worker runs this too, so nothing here may need a document.

/** Draws one element; its content is drawn already. */
export type ElementRenderer = (element: MarkupElement, children: ReactNode) => ReactNode;
export type ElementRenderers = { readonly [Tag in MarkupTag]?: ElementRenderer };

export interface MarkdownContentProps extends FootnoteLabels {
  readonly text: string;
  /** Starts the ids of the elements, so that the documents on a page do not share any. */
  readonly prefix: string;
  /** Whether links to drives are kept. */
  readonly localFiles: boolean;
  readonly steps?: readonly MarkupStep[];
  readonly elements?: ElementRenderers;
  /** For whoever keeps what was read. */
  readonly read?: typeof readMarkdown;
}

/** A markdown text as elements. */
export function MarkdownContent(props: MarkdownContentProps): ReactNode {
  const { text, prefix, localFiles, steps = [], elements = {} } = props;
  const parsed = parseMarkdown(text, prefix, props, props.read);
  const document = steps.reduce((nodes, step) => step(nodes), parsed);
  const draw = (node: MarkupNode): ReactNode => {
    if (node.type === "text") return node.value;
    const safe = withSafeTargets(node, localFiles);
    const children = node.children.length > 0 ? drawAll(node.children) : undefined;
    const renderer = elements[node.tag];
    return renderer ? renderer(safe, children) : createElement(node.tag, safe.properties, children);
  };
  // Given one by one the nodes need no keys: their place is their identity, also while the text grows.
  const drawAll = (nodes: readonly MarkupNode[]) => createElement(Fragment, null, ...nodes.map(draw));
  return drawAll(document);
}

const DRIVE = /^[a-z]:(?:[/\\]|%5c|%2f)/i;

export function linkKind(href: string | undefined): LocalHrefKind {
  if (!href || href.startsWith("#") || href.startsWith("//")) return "other";
  if (/^file:/i.test(href)) return "file_url";
  if (DRIVE.test(href)) return "drive";
  if (href.startsWith("/")) return "absolute";
  return /^[a-z][a-z\d+.-]*:/i.test(href) ? "other_scheme" : "relative";
}

const LOCAL_KINDS: ReadonlySet<LocalHrefKind> = new Set(["file_url", "drive", "absolute", "relative"]);

/** Whether a link leads to a file or folder on the computer. */
export const isLocalHref = (href: string | undefined): boolean => LOCAL_KINDS.has(linkKind(href));

interface DroppedLink {
  readonly kind: LocalHrefKind;
  /** The link led into the sandbox of the coworker's AI app. */
  readonly sandbox: boolean;
}

const droppedLinks = new WeakMap<MarkupElement, DroppedLink>();

/** What is known of a link whose target was not safe to keep. */
export const droppedLink = (link: MarkupElement): DroppedLink | undefined => droppedLinks.get(link);

function withSafeTargets(element: MarkupElement, localFiles: boolean): MarkupElement {
  const { href, src } = element.properties;
  const safeHref = href && safeTarget(href, localFiles);
  const safeSrc = src && safeTarget(src, localFiles);
  if (safeHref === href && safeSrc === src) return element;
  const safe = { ...element, properties: { ...element.properties, href: safeHref, src: safeSrc } };
  if (href && !safeHref) droppedLinks.set(safe, { kind: linkKind(href), sandbox: /^sandbox:/i.test(href) });
  return safe;
}

const SAFE_SCHEMES: ReadonlySet<string> = new Set(["http", "https", "irc", "ircs", "mailto", "xmpp"]);

/** The target, or "" for one that could run code or start a program. */
function safeTarget(target: string, localFiles: boolean): string {
  if (/^file:/i.test(target) || (localFiles && DRIVE.test(target))) return target;
  // Only what stands before the first of these can be a scheme.
  const [scheme = ""] = target.split(/[:/?#]/, 1);
  const hasScheme = target[scheme.length] === ":";
  return !hasScheme || SAFE_SCHEMES.has(scheme.toLowerCase()) ? target : "";
}
