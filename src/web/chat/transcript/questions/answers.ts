import type { Question, QuestionAnswers } from "@mivo/shared/runtime/protocol/questions";

/** What the person has chosen and typed so far, by question. */
export interface QuestionDraft {
  readonly selected: ReadonlyMap<string, readonly string[]>;
  readonly typed: ReadonlyMap<string, string>;
  /** The questions that are answered in the person's own words, in place of an option or beside some. */
  readonly other: ReadonlySet<string>;
}

const NOTHING: readonly string[] = [];

export const selectedOf = ({ selected }: QuestionDraft, { id }: Question): readonly string[] =>
  selected.get(id) ?? NOTHING;

/** Whether the question is answered in words. */
const takesText = ({ other }: QuestionDraft, { id, options, allow_free_text }: Question): boolean =>
  allow_free_text && (options.length === 0 || other.has(id));

const withEntry = <Key, Value>(map: ReadonlyMap<Key, Value>, key: Key, value: Value) =>
  new Map(map).set(key, value);

export function chooseOption(draft: QuestionDraft, question: Question, label: string): QuestionDraft {
  const { id, multi_select } = question;
  const chosen = selectedOf(draft, question);
  const without = chosen.filter((other) => other !== label);
  const isChosen = without.length < chosen.length;
  if (multi_select)
    return { ...draft, selected: withEntry(draft.selected, id, isChosen ? without : [...chosen, label]) };
  const other = new Set([...draft.other].filter((each) => each !== id));
  return { ...draft, other, selected: withEntry(draft.selected, id, isChosen ? [] : [label]) };
}

export function toggleOther(draft: QuestionDraft, { id, multi_select }: Question): QuestionDraft {
  const other = new Set(draft.other);
  if (!other.delete(id)) other.add(id);
  return { ...draft, other, ...(!multi_select && { selected: withEntry(draft.selected, id, []) }) };
}

export const typeAnswer = (draft: QuestionDraft, { id }: Question, text: string): QuestionDraft => ({
  ...draft,
  typed: withEntry(draft.typed, id, text),
});

/** What was typed into a masked field is not kept any longer than it must be. */
export const withoutSecrets = (draft: QuestionDraft, questions: readonly Question[]): QuestionDraft => ({
  ...draft,
  typed: new Map([...draft.typed].filter(([id]) => !questions.some((each) => each.id === id && each.secret))),
});

/** The answers as they are sent; a question without any is left out. */
export function draftAnswers(draft: QuestionDraft, questions: readonly Question[]): QuestionAnswers {
  const answers = questions.map((question): readonly [string, string[]] => {
    const typed = takesText(draft, question) ? (draft.typed.get(question.id) ?? "") : "";
    return [question.id, [...selectedOf(draft, question), ...(typed === "" ? [] : [typed])]];
  });
  return Object.fromEntries(answers.filter(([, given]) => given.length > 0));
}
