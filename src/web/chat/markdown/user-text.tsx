import { Fragment, type ReactNode, useContext, useMemo } from "react";
import { MARKDOWN_LINK_CLASS, MarkdownQuote } from "./quote";
import { highlightSearchWords, SEARCH_MARK_CLASS, SearchTermsContext } from "./search-marks";

// What the person wrote shows as written: only web addresses become links and lines behind ">" quotes.

interface QuotedRun {
  readonly start: number;
  readonly end: number;
  readonly quote: boolean;
}

const QUOTE_RUN = /(?<![^\r\n])>[^\r\n]*(?:(?:\r\n|\r|\n)>[^\r\n]*)*/g;
const QUOTE_PREFIX = /(?<![^\r\n])> ?/g;
const LEADING_BREAKS = /^[\r\n]+/;
const TRAILING_BREAKS = /[\r\n]+$/;

/** Cuts a text into its quotes and what stands between them. */
export function splitQuotedRuns(text: string): readonly QuotedRun[] {
  const segments: QuotedRun[] = [];
  let done = 0;
  const addPlain = (to: number) => {
    const piece = text.slice(done, to);
    const start = done + (done === 0 ? 0 : (LEADING_BREAKS.exec(piece)?.[0].length ?? 0));
    const end = to - (to === text.length ? 0 : (TRAILING_BREAKS.exec(piece)?.[0].length ?? 0));
    if (end > start) segments.push({ start, end, quote: false });
  };
  for (const { index, 0: run } of text.matchAll(QUOTE_RUN)) {
    addPlain(index);
    done = index + run.length;
    segments.push({ start: index, end: done, quote: true });
  }
  addPlain(text.length);
  return segments;
}

export function UserBubbleText({ text }: { readonly text: string }) {
  const segments = useMemo(() => splitQuotedRuns(text), [text]);
  if (!segments.some(({ quote }) => quote)) return <AutolinkText text={text} />;
  return (
    <div className="flex flex-col gap-space-8">
      {segments.map(({ start, end, quote }, index) => {
        const before = text.slice(segments[index - 1]?.end ?? 0, start);
        const piece = text.slice(start, end);
        return (
          <div key={start}>
            {index === 0 ? before : <CopyableHiddenText text={withoutFirstBreak(before)} />}
            {quote ? <QuotedText text={piece} /> : <AutolinkText text={piece} />}
            {index === segments.length - 1 && withoutFirstBreak(text.slice(end))}
          </div>
        );
      })}
    </div>
  );
}

/** Blocks that follow each other are copied with one line break between them. */
const withoutFirstBreak = (breaks: string) => breaks.replace(/^(?:\r\n|\r|\n)/, "");

function QuotedText({ text }: { readonly text: string }) {
  return (
    <MarkdownQuote>
      <AutolinkText text={text} renderText={renderQuotedLines} />
      {(text === ">" || text === "> ") && "\n"}
    </MarkdownQuote>
  );
}

/** A piece of a quote, which begins at `offset`. The marks of its lines are not shown, but copied. */
const renderQuotedLines: RenderPlainText = (piece, offset, highlight) => {
  const parts: ReactNode[] = [];
  let done = 0;
  const addText = (end?: number) =>
    parts.push(<Fragment key={`text-${done}`}>{highlight(piece.slice(done, end))}</Fragment>);
  for (const { index, 0: prefix } of piece.matchAll(QUOTE_PREFIX)) {
    if (index === 0 && offset > 0) continue;
    addText(index);
    parts.push(<CopyableHiddenText key={index} text={prefix} />);
    done = index + prefix.length;
  }
  addText();
  return parts;
};

/** Comes along when the text around it is copied; nobody sees or hears it. */
export function CopyableHiddenText({ text }: { readonly text: string }) {
  if (text === "") return null;
  // Browsers copy nothing that has no size at all.
  return (
    <span aria-hidden="true" className="-me-px inline-block size-px overflow-hidden whitespace-pre align-top">
      {text}
    </span>
  );
}

/** Draws what is no link; `offset` is where it stands in the text, and `highlight` marks searched words. */
type RenderPlainText = (piece: string, offset: number, highlight: (text: string) => ReactNode) => ReactNode;

interface AutolinkTextProps {
  readonly text: string;
  readonly renderText?: RenderPlainText;
}

const renderHighlighted: RenderPlainText = (piece, _, highlight) => highlight(piece);

/** A text whose web addresses are links, but not those within `code`. */
export function AutolinkText({ text, renderText = renderHighlighted }: AutolinkTextProps) {
  const terms = useContext(SearchTermsContext);
  const highlight = (piece: string) => highlightSearchWords(piece, terms, SEARCH_MARK_CLASS);
  const links = useMemo(() => findLinks(text), [text]);
  const parts: ReactNode[] = [];
  let done = 0;
  for (const { start, href } of links) {
    if (start > done)
      parts.push(<span key={done}>{renderText(text.slice(done, start), done, highlight)}</span>);
    parts.push(
      <a
        key={start}
        href={href}
        title={href}
        target="_blank"
        rel="noopener noreferrer"
        className={MARKDOWN_LINK_CLASS}
      >
        {highlight(href)}
      </a>,
    );
    done = start + href.length;
  }
  return (
    <>
      {parts}
      {renderText(text.slice(done), done, highlight)}
    </>
  );
}

const CODE_OR_ADDRESS = /`+|\bhttps?:\/\/[^\s<>"'`]+/gi;

function findLinks(text: string): readonly { readonly start: number; readonly href: string }[] {
  const found = [...text.matchAll(CODE_OR_ADDRESS)];
  const links: { readonly start: number; readonly href: string }[] = [];
  // A run of backticks opens code that the next run of as many closes.
  const partners = new Map<number, number>();
  const nextOfLength = new Map<number, number>();
  found.forEach(({ 0: match }, index) => {
    if (!match.startsWith("`")) return;
    const open = nextOfLength.get(match.length);
    if (open !== undefined) partners.set(open, index);
    nextOfLength.set(match.length, index);
  });
  for (let place = 0; place < found.length; place += 1) {
    const { 0: match, index } = found[place] as RegExpExecArray;
    if (match.startsWith("`")) place = partners.get(place) ?? place;
    else links.push({ start: index, href: trimAutolink(match) });
  }
  return links;
}

const CLOSERS: Readonly<Record<string, string>> = { ")": "(", "]": "[", "}": "{" };

/** The address without what ends the sentence or the brackets around it. */
export function trimAutolink(candidate: string): string {
  const balance = new Map(Object.values(CLOSERS).map((opener) => [opener, 0]));
  for (const character of candidate) {
    const opener = CLOSERS[character] ?? character;
    const count = balance.get(opener);
    if (count !== undefined) balance.set(opener, count + (opener === character ? 1 : -1));
  }
  let end = candidate.length;
  for (; end > 0; end -= 1) {
    const last = candidate[end - 1] as string;
    const opener = CLOSERS[last];
    if (opener !== undefined) {
      const count = balance.get(opener) ?? 0;
      if (count >= 0) break;
      balance.set(opener, count + 1);
    } else if (!".,!?;:".includes(last)) break;
  }
  return candidate.slice(0, end);
}
