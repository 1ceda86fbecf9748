import { commonEnds } from "@mivo/shared/values/common-ends";
import type { Draft } from "../../stores/draft";

/** A coworker named in a text, with the "@" before the name; those of a text are in its order and never overlap. */
export type Mention = Draft["mentions"][number];

/** What the person has typed of a name. */
interface MentionQuery {
  /** Where its "@" stands. */
  readonly offset: number;
  readonly query: string;
}

/** The name that is being typed at the caret, if one is. */
export function mentionQueryAt(
  text: string,
  caret: number,
  mentions: readonly Mention[],
): MentionQuery | null {
  const offset = caret === 0 ? -1 : text.lastIndexOf("@", caret - 1);
  if (offset === -1 || /\S/.test(text.charAt(offset - 1))) return null;
  if (mentions.some((mention) => mention.offset <= offset && offset < mention.offset + mention.length))
    return null;
  const query = text.slice(offset + 1, caret);
  return /\s/.test(query) ? null : { offset, query };
}

/** The mentions after the text from `start` to `end` was replaced by one that is longer by `delta`. */
export const shiftMentions = (
  start: number,
  end: number,
  delta: number,
  mentions: readonly Mention[],
): readonly Mention[] =>
  mentions.flatMap((mention) => {
    if (mention.offset + mention.length <= start) return [mention];
    return mention.offset >= end ? [{ ...mention, offset: mention.offset + delta }] : [];
  });

interface TextSelection {
  readonly start: number;
  readonly end: number;
}

/** The mentions after the person edited the text, which left the caret behind what they changed. */
export function mentionsAfterEdit(
  before: string,
  after: string,
  /** What was selected just before; null where nobody typed. */
  selection: TextSelection | null,
  caret: number,
  mentions: readonly Mention[],
): readonly Mention[] {
  if (!selection || mentions.length === 0) return [];
  const delta = after.length - before.length;
  let start = Math.min(selection.start, caret);
  let end = Math.max(selection.end, caret - delta);
  if (before !== after) {
    // Undoing changes a text elsewhere than at the caret.
    const same = commonEnds(before, after);
    start = Math.min(start, same.start);
    end = Math.max(end, before.length - same.end);
  }
  return shiftMentions(start, end, delta, mentions);
}

/** A text with the coworkers that it names, in its order. */
export const messageWithMentions = (text: string, mentions: readonly Mention[]) => ({
  text,
  mentions: mentions.toSorted((a, b) => a.offset - b.offset).map(({ id }) => id),
});

/** Finds the coworker's name in a text that says nothing of its mentions. */
export function findMention(
  text: string,
  coworker: { readonly id: string; readonly name: string } | undefined,
): readonly Mention[] {
  if (!coworker) return [];
  const name = `@${coworker.name}`;
  const offset = text.indexOf(name);
  const isWord =
    offset !== -1 && !/\S/.test(text.charAt(offset - 1)) && !/\S/.test(text.charAt(offset + name.length));
  return isWord ? [{ id: coworker.id, offset, length: name.length }] : [];
}
