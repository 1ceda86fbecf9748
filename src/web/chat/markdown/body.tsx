import { memo, useId } from "react";
import { featureOff } from "../../device/bridge";
import { type ElementRenderers, MarkdownContent } from "./content";
import { markdownComponents, type TablePart } from "./elements";
import type { FootnoteLabels } from "./parse";
import { readMarkdownOnce } from "./read-texts";
import { type Reveal, revealSourceRange } from "./reveal";
import { FocusedMessage } from "./search-marks";

interface MarkdownBodyProps extends FootnoteLabels {
  readonly text: string;
  readonly tablePart?: TablePart;
  /** The text is a piece of a long code block. */
  readonly codePart?: boolean;
  readonly reveal?: Reveal | undefined;
}

/** One piece of markdown, which is parsed again only when it changes. */
export const MarkdownBody = memo(function MarkdownBody(props: MarkdownBodyProps) {
  const { text, footnotes, backReference, tablePart, codePart, reveal } = props;
  const id = useId().replace(/[^\w-]/g, "");
  const elements = markdownComponents(tablePart, codePart);
  return MarkdownContent({
    text,
    footnotes,
    backReference,
    prefix: `md-${id}-`,
    read: readMarkdownOnce,
    localFiles: !featureOff("openLocally"),
    elements: reveal ? revealElements(elements, reveal) : elements,
    steps: reveal && [revealSourceRange(reveal.source, reveal.focus.terms)],
  });
});

const revealElements = (elements: ElementRenderers, { focus }: Reveal): ElementRenderers => ({
  ...elements,
  div: ({ properties }, children) =>
    properties["data-mivo-reveal"] ? (
      <FocusedMessage focus={focus}>{children}</FocusedMessage>
    ) : (
      <div>{children}</div>
    ),
});
