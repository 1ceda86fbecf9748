import type { Draft } from "../../stores/draft";
import { getCoworkers } from "../../stores/records";

/** A coworker named in a text, with the "@" before the name; those of a text are in its order and never overlap. */
export type Mention = Draft["mentions"][number];

interface Named {
  readonly id: string;
  readonly value: { readonly name: string };
}

const isWordEnd = (text: string, at: number): boolean => !/[\p{L}\p{N}_]/u.test(text.charAt(at));

/**
 * The coworkers that a text names outside of what it quotes: whatever was typed, pasted or brought back, a name that stands
 * there counts. `chosen` tells which one is meant where two have the same name.
 */
export function mentionsIn(
  text: string,
  coworkers: readonly Named[],
  chosen: Draft["mentions"] = [],
): readonly Mention[] {
  const isChosen = ({ id }: Named) => Number(chosen.some((mention) => mention.id === id));
  const people = coworkers.toSorted(
    (one, other) => other.value.name.length - one.value.name.length || isChosen(other) - isChosen(one),
  );
  return [...text.matchAll(/(?<!\S)@/g)].flatMap(({ index: offset }) => {
    if (text.startsWith(">", text.lastIndexOf("\n", offset) + 1)) return [];
    const named = people.find(
      ({ value: { name } }) => text.startsWith(name, offset + 1) && isWordEnd(text, offset + 1 + name.length),
    );
    return named ? [{ id: named.id, offset, length: named.value.name.length + 1 }] : [];
  });
}

/** Of those whom the person chose, the ones whom the text still names. */
export const stillNamed = (
  text: string,
  chosen: readonly Mention[],
  coworkers: readonly Named[],
): readonly Mention[] =>
  mentionsIn(
    text,
    coworkers.filter((one) => chosen.some(({ id }) => id === one.id)),
  );

type Written = Pick<Draft, "text" | "mentions">;

/** All coworkers, and those whom the person chose in the text also by the name that they had then. */
export function peopleFor({ text, mentions }: Written): readonly Named[] {
  const coworkers = getCoworkers();
  const chosen = mentions.flatMap(({ id, offset, length }) => {
    const isKnown = text.charAt(offset) === "@" && length > 1 && coworkers.some((one) => one.id === id);
    return isKnown ? [{ id, value: { name: text.slice(offset + 1, offset + length) } }] : [];
  });
  return [...coworkers, ...chosen];
}

/** The names that are alive in what stands in a composer. */
export const mentionsOf = (written: Written): readonly Mention[] =>
  mentionsIn(written.text, peopleFor(written), written.mentions);

/** Whom what stands in a composer names, each once, in its order. */
export const namedIn = (written: Written): readonly string[] => [
  ...new Set(mentionsOf(written).map(({ id }) => id)),
];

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
