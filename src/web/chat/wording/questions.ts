import {
  type Question,
  type QuestionAnswers,
  type QuestionPayload,
  validQuestionAnswers,
} from "@mivo/shared/runtime/protocol/questions";
import type { I18n } from "../../i18n/use-i18n";
import { focusElement } from "../../ui/focus";
import type { BrowserChoice, BrowserChoices } from "../transcript/model/model";

type Text = I18n["text"];

/** The table's own value: names such as "constructor" give none. */
export const ownValue = <Value>(
  table: Readonly<Record<string, Value>> | null | undefined,
  key: string,
): Value | undefined => (table && Object.hasOwn(table, key) ? table[key] : undefined);

/** An option that the browser tools offer. */
export const CHROME_CONFIRM_OPTION =
  "Open a confirmation screen in every connected Chrome extension and let me select the right one there.";

const NO_CHOICES: BrowserChoices = new Map();

/** The text of an option: a browser by its name, unless two options would then read alike. */
export function browserChoiceLabel(
  { options }: Pick<Question, "options">,
  label: string,
  text: Text,
  choices: BrowserChoices = NO_CHOICES,
): string {
  const shown = (option: string) => choices.get(option)?.label ?? option;
  if (choices.has(label)) {
    const readsAlike = options.some((other) => other.label !== label && shown(other.label) === shown(label));
    return readsAlike ? label : shown(label);
  }
  const offersConfirmation = options.some((option) => option.label === CHROME_CONFIRM_OPTION);
  return label === CHROME_CONFIRM_OPTION && offersConfirmation
    ? text("chat.question.confirmInChrome")
    : label;
}

export function withComputerLabel(label: string, choice: BrowserChoice | undefined, text: Text): string {
  if (!choice?.onThisComputer) return label;
  return [label, text("settings.web.computer")].filter((part) => part !== "").join(" · ");
}

export function answerSummary(
  question: Pick<Question, "options" | "secret">,
  answers: readonly string[],
  text: Text,
  choices: BrowserChoices = NO_CHOICES,
): string {
  if (question.secret) return text("chat.question.hidden");
  return answers
    .map((answer) =>
      withComputerLabel(browserChoiceLabel(question, answer, text, choices), choices.get(answer), text),
    )
    .join(", ");
}

/** Whether one of the questions is answered so that its answers may be sent. */
export function isValidSingleAnswer(
  request: QuestionPayload,
  question: Question,
  answers: QuestionAnswers,
): boolean {
  const own = ownValue(answers, question.id);
  return validQuestionAnswers({ ...request, questions: [question] }, own ? { [question.id]: own } : {});
}

/** Puts the focus where the first question of the container is answered. */
export function focusQuestionField(container: HTMLElement | null): void {
  const fields = container?.querySelector("fieldset");
  focusElement(
    fields?.querySelector<HTMLElement>("input:not([type=checkbox])") ??
      fields?.querySelector<HTMLElement>("button, input") ??
      null,
  );
}

export const questionErrorKey = (code: string) =>
  code === "invalid_params" ? "chat.question.invalid" : "chat.question.failed";

const VALIDATION_KEYS = {
  min_selections: "chat.question.minSelections",
  max_selections: "chat.question.maxSelections",
  min_length: "chat.question.minLength",
  max_length: "chat.question.maxLength",
} as const satisfies Readonly<Record<keyof Question["limits"], string>>;

export const questionValidationKey = (limit: keyof Question["limits"]) => VALIDATION_KEYS[limit];
