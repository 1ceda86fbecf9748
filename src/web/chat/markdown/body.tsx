import { memo, useId } from "react";
import { featureOff } from "../../device/bridge";
import { MarkdownContent } from "./content";
import { markdownComponents, type TablePart } from "./elements";
import type { FootnoteLabels } from "./parse";
import { readMarkdownOnce } from "./read-texts";

interface MarkdownBodyProps extends FootnoteLabels {
  readonly text: string;
  readonly tablePart?: TablePart;
  /** The text is a piece of a long code block. */
  readonly codePart?: boolean;
}

/** One piece of markdown, which is parsed again only when it changes. */
export const MarkdownBody = memo(function MarkdownBody(props: MarkdownBodyProps) {
  const { text, footnotes, backReference, tablePart, codePart } = props;
  const id = useId().replace(/[^\w-]/g, "");
  return MarkdownContent({
    text,
    footnotes,
    backReference,
    prefix: `md-${id}-`,
    read: readMarkdownOnce,
    localFiles: !featureOff("openLocally"),
    elements: markdownComponents(tablePart, codePart),
  });
});
