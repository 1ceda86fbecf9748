import type { ReactNode } from "react";
import type { MarkupProperties } from "./markup";

interface MarkdownTableProps {
  /** All columns share the width that there is. Otherwise a wide table scrolls sideways. */
  readonly fixed?: boolean;
  readonly children: ReactNode;
}

export function MarkdownTable({ fixed = false, children }: MarkdownTableProps) {
  if (fixed) return <table className="w-full table-fixed border-collapse tabular-nums">{children}</table>;
  return (
    <div data-block className="overflow-x-auto">
      <table className="w-full border-collapse tabular-nums">{children}</table>
    </div>
  );
}

interface MarkdownTableCellProps {
  readonly header?: boolean;
  readonly align?: MarkupProperties["align"];
  /** The text is shown with all its blanks and broken anywhere. */
  readonly literal?: boolean;
  /** The text may break in the middle of a word, but is never squeezed into a narrow column. */
  readonly long?: boolean;
  readonly id?: string;
  readonly describedBy?: string;
  readonly children?: ReactNode;
}

const ALIGN_CLASSES = { left: "text-left", center: "text-center", right: "text-right" } as const;

export function MarkdownTableCell(props: MarkdownTableCellProps) {
  const { header = false, align = "left", literal = false, long = false, id, describedBy, children } = props;
  const wrapping = literal
    ? "wrap-anywhere whitespace-pre-wrap"
    : long
      ? "wrap-anywhere min-w-[20ch]"
      : "wrap-break-word";
  const weight = header ? "border-strong font-semibold" : "border-subtle";
  const Cell = header ? "th" : "td";
  return (
    <Cell
      id={id}
      aria-describedby={describedBy}
      className={`border-b px-space-12 py-(--markdown-table-cell) align-top first:pl-0 last:pr-0 ${weight} ${wrapping} ${ALIGN_CLASSES[align]}`}
    >
      {children}
    </Cell>
  );
}
