import { createContext, memo, type ReactNode, useContext, useId } from "react";
import { featureOff } from "../../device/bridge";
import { type ElementRenderer, MarkdownContent } from "./content";
import { markdownComponents, type TablePart } from "./elements";
import type { MarkupStep } from "./markup";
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

/** Takes the links to some files out of a text, and draws what stands in their place. */
interface LinkCards {
  readonly step: MarkupStep;
  /** Draws the element that has these numbers. */
  readonly draw: (numbers: string) => ReactNode;
}

/** Gives each drawn text cards of its own, where links become cards. It must stay the same function. */
export const LinkCardsContext = createContext<(() => LinkCards) | null>(null);

/** One piece of markdown, which is parsed again only when it changes. */
export const MarkdownBody = memo(function MarkdownBody(props: MarkdownBodyProps) {
  const { text, footnotes, backReference, tablePart, codePart, reveal } = props;
  const id = useId().replace(/[^\w-]/g, "");
  const createCards = useContext(LinkCardsContext);
  const cards = tablePart || codePart ? undefined : createCards?.();
  const elements = markdownComponents(tablePart, codePart);
  return MarkdownContent({
    text,
    footnotes,
    backReference,
    prefix: `md-${id}-`,
    read: readMarkdownOnce,
    localFiles: !featureOff("openLocally"),
    elements: reveal || cards ? { ...elements, div: divRenderer(reveal, cards) } : elements,
    steps: [cards?.step, reveal && revealSourceRange(reveal.source, reveal.focus.terms)].filter(
      (step) => step !== undefined,
    ),
  });
});

const divRenderer =
  (reveal: Reveal | undefined, cards: LinkCards | undefined): ElementRenderer =>
  ({ properties }, children) => {
    const numbers = properties["data-mivo-view"];
    if (numbers !== undefined) return cards?.draw(numbers);
    if (!reveal || !properties["data-mivo-reveal"]) return <div>{children}</div>;
    return <FocusedMessage focus={reveal.focus}>{children}</FocusedMessage>;
  };
