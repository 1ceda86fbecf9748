import { normalizeSearchWord, SEARCH_WORD, type SearchTerms } from "@mivo/shared/values/search-words";
import { createContext, Fragment, type ReactNode, type RefObject } from "react";

/** How a message is set off, or a part of it. */
export interface FocusLook {
  readonly terms: SearchTerms;
  /** Where the person is led, once that is drawn. */
  readonly ref?: RefObject<HTMLDivElement | null>;
}

/** The message that a search or a link led to. */
export interface MessageFocus extends Required<FocusLook> {
  readonly seq: number;
}

/** For the views of one turn: the message in it that somebody was led to. */
export const MessageFocusContext = createContext<MessageFocus | null>(null);

/** The words to mark in plain text. */
export const SearchTermsContext = createContext<SearchTerms | null>(null);

/** Fades once the person has had time to see it, without moving anything. */
const FADING_CLASS =
  "transition-colors duration-(--duration-enter) in-data-focus-over:bg-transparent in-data-focus-over:outline-transparent";

/** The inset around a word takes no room, so that the lines stay as they are when the marks go. */
export const SEARCH_MARK_CLASS = `-mx-space-2 rounded-xs bg-accent-highlight px-space-2 text-primary ${FADING_CLASS}`;

interface SearchRun {
  readonly value: string;
  readonly marked: boolean;
}

/** The text in order: what separates words and the words by turns. Only whole words are marked. */
export const splitSearchWords = (text: string, terms: SearchTerms): readonly SearchRun[] =>
  text.split(SEARCH_WORD).map((value, index) => ({
    value,
    marked: index % 2 === 1 && terms.has(normalizeSearchWord(value)),
  }));

export function highlightSearchWords(text: string, terms: SearchTerms | null, className: string): ReactNode {
  if (!terms || terms.size === 0) return text;
  const runs = splitSearchWords(text, terms);
  if (!runs.some(({ marked }) => marked)) return text;
  return runs.map(({ value, marked }, index) =>
    marked ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the runs have no other identity.
      <mark key={index} className={className}>
        {value}
      </mark>
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the runs have no other identity.
      <Fragment key={index}>{value}</Fragment>
    ),
  );
}

interface FocusedMessageProps {
  readonly focus: FocusLook;
  /** The person wrote it. */
  readonly person?: boolean;
  readonly children: ReactNode;
}

/** Sets off the message that somebody was led to, and takes no room of its own. */
export function FocusedMessage({ focus, person = false, children }: FocusedMessageProps) {
  return (
    <div
      ref={focus.ref}
      data-focused-message=""
      className={`rounded-xs bg-accent-soft outline-8 outline-accent-soft ${FADING_CLASS} ${
        person ? "flex max-w-full flex-col self-end" : "mivo-markdown"
      }`}
    >
      <SearchTermsContext value={focus.terms}>{children}</SearchTermsContext>
    </div>
  );
}
