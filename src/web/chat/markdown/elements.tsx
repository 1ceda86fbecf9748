/*
 * Holds the renderers that MarkdownContent calls for each tag, passing the element with its link
 * targets already checked and its children already drawn. The tables are built once, when the
 * module loads, and markdownComponents only picks one of them, so the same arguments give the same
 * object. A tag without an entry is drawn by MarkdownContent as a plain element with its own
 * properties.
 */
import type { ReactNode } from "react";
import { useI18n } from "../../i18n/use-i18n";
import { MarkdownPre } from "./code-block";
import type { ElementRenderer, ElementRenderers } from "./content";
import { MarkdownImageLink, MarkdownLink } from "./links";
import { type MarkupElement, nodeText } from "./markup";
import { MarkdownQuote } from "./quote";
import { MarkdownTable, MarkdownTableCell } from "./table";

/** The rows of a long table that one piece of it holds: its header and first rows, or rows only. */
export type TablePart = "head" | "body";

/**
 * Levels 1 to 4 are semibold, 5 and 6 normal.
 */
const headingClass = (level: number) => (level <= 4 ? "font-semibold" : "font-normal");

const heading =
  (level: 1 | 2 | 3 | 4 | 5 | 6): ElementRenderer =>
  ({ properties }, children) => {
    // The const assertion keeps the type at the six tag names; a plain string would not do as a
    // JSX tag.
    const Heading = `h${level}` as const;
    const { id, className } = properties;
    // The id must stay, since links within the text find their target by it. A class that the
    // element brings replaces the default one and is not added to it.
    return (
      <Heading data-block id={id} className={className ?? headingClass(level)}>
        {children}
      </Heading>
    );
  };

export function MarkdownListItem({
  node,
  children,
}: {
  readonly node: MarkupElement;
  readonly children: ReactNode;
}) {
  const { id, className = "" } = node.properties;
  const isTask = className.includes("task-list-item");
  return (
    <li id={id} className={isTask ? "list-none" : undefined}>
      {children}
    </li>
  );
}

/**
 * Without a change handler React warns about a controlled checkbox unless it is readOnly. The
 * label tells a screen reader what the box stands for.
 */
function MarkdownTaskMark({ done }: { readonly done: boolean }) {
  const { text } = useI18n();
  return (
    <input
      type="checkbox"
      disabled
      readOnly
      checked={done}
      aria-label={text(done ? "chat.markdown.taskDone" : "chat.markdown.taskOpen")}
      className="mivo-checkbox -ms-space-24 me-space-8 align-middle"
    />
  );
}

/** Longer than a name or a figure. */
const isLongText = (node: MarkupElement): boolean => nodeText(node).length > 24;

const ELEMENTS: ElementRenderers = {
  h1: heading(1),
  h2: heading(2),
  h3: heading(3),
  h4: heading(4),
  h5: heading(5),
  h6: heading(6),
  blockquote: (_, children) => <MarkdownQuote>{children}</MarkdownQuote>,
  pre: (node, children) => <MarkdownPre node={node}>{children}</MarkdownPre>,
  // Only a missing class gives the look of inline code; with any class, even an empty one, the
  // element keeps just that class.
  code: ({ properties: { className } }, children) =>
    className === undefined ? (
      <code className="rounded-xs bg-raised px-space-4 py-space-2 font-mono text-mono">{children}</code>
    ) : (
      <code className={className}>{children}</code>
    ),
  ul: (_, children) => (
    <ul dir="auto" className="list-disc ps-space-24">
      {children}
    </ul>
  ),
  ol: ({ properties }, children) => (
    <ol dir="auto" start={properties.start} className="list-decimal ps-space-24 marker:tabular-nums">
      {children}
    </ol>
  ),
  li: (node, children) => <MarkdownListItem node={node}>{children}</MarkdownListItem>,
  // A box without a checked property counts as open.
  input: ({ properties }) => <MarkdownTaskMark done={properties.checked ?? false} />,
  a: (node, children) => (
    <MarkdownLink node={node} href={node.properties.href}>
      {children}
    </MarkdownLink>
  ),
  img: (node) => <MarkdownImageLink node={node} />,
  hr: () => <hr data-block className="border-subtle" />,
  table: (_, children) => <MarkdownTable>{children}</MarkdownTable>,
  // The length is taken from the node's text, not from the drawn children: 24 characters are still
  // short, 25 are long.
  th: (node, children) => (
    <MarkdownTableCell header align={node.properties.align} long={isLongText(node)}>
      {children}
    </MarkdownTableCell>
  ),
  td: (node, children) => (
    <MarkdownTableCell align={node.properties.align} long={isLongText(node)}>
      {children}
    </MarkdownTableCell>
  ),
  section: (_, children) => (
    <section data-block className="border-subtle border-t pt-space-12 text-secondary text-small">
      {children}
    </section>
  ),
};

const childrenOnly: ElementRenderer = (_, children) => children;

/** Pieces of one table or code block stand in a frame that whoever puts them together draws once. */
const PART_ELEMENTS = {
  head: { ...ELEMENTS, table: childrenOnly },
  body: { ...ELEMENTS, table: childrenOnly, thead: () => null },
  code: { ...ELEMENTS, pre: childrenOnly, code: childrenOnly },
} as const satisfies Record<string, ElementRenderers>;

/**
 * A table part wins over codePart. With "body" a thead draws nothing, so a header within such a
 * piece does not show.
 */
export const markdownComponents = (tablePart?: TablePart, codePart = false): ElementRenderers =>
  tablePart ? PART_ELEMENTS[tablePart] : codePart ? PART_ELEMENTS.code : ELEMENTS;
