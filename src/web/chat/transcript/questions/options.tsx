import type { Question } from "@mivo/shared/runtime/protocol/questions";
import { useCallback, useRef } from "react";
import type { I18n } from "../../../i18n/use-i18n";
import { BaseButton } from "../../../ui/button";
import { Checkbox, optionClass } from "../../../ui/choice";
import { Field } from "../../../ui/field";
import { Icon } from "../../../ui/icon";
import { browserChoiceLabel, questionValidationKey, withComputerLabel } from "../../wording/questions";
import type { BrowserChoices } from "../model/model";

type Text = I18n["text"];

interface QuestionOptionsProps {
  readonly question: Question;
  /** The questions are shown one at a time. */
  readonly stepped: boolean;
  readonly browserChoices?: BrowserChoices | undefined;
  readonly text: Text;
  readonly disabled: boolean;
  readonly selected: readonly string[];
  /** The person answers in their own words. */
  readonly other: boolean;
  readonly free: string;
  readonly onSelect: (label: string) => void;
  readonly onOther: () => void;
  readonly onFree: (text: string) => void;
}

const LIMITS = ["min_selections", "max_selections", "min_length", "max_length"] as const;

/** One question with what the person can answer. */
export function QuestionOptions(props: QuestionOptionsProps) {
  const { question, stepped, browserChoices, text, disabled, selected, other, free } = props;
  const { options, multi_select, allow_free_text, required, secret, limits } = question;
  const hasOptions = options.length > 0;
  /** Who has just asked for the field writes there. */
  const isFieldAskedFor = useRef(false);
  const focusAskedFor = useCallback((field: HTMLInputElement | null) => {
    if (isFieldAskedFor.current) field?.focus();
    isFieldAskedFor.current = false;
  }, []);
  const way = multi_select ? "chat.question.multiple" : "chat.question.single";
  return (
    <fieldset disabled={disabled} className="flex min-w-0 flex-col gap-space-8">
      <legend
        {...(stepped && { "data-step-heading": "", tabIndex: -1 })}
        className="wrap-anywhere mb-space-8 font-semibold outline-none"
      >
        {question.text}
      </legend>
      <span className="sr-only">
        {text(hasOptions ? way : "chat.question.freeText")}
        {required && ` · ${text("chat.question.required")}`}
      </span>
      {options.map(({ label, description }) => (
        <Option
          key={label}
          title={browserChoiceLabel(question, label, text, browserChoices)}
          description={withComputerLabel(description ?? "", browserChoices?.get(label), text)}
          multiple={multi_select}
          chosen={selected.includes(label)}
          disabled={disabled}
          onChoose={() => props.onSelect(label)}
        />
      ))}
      {allow_free_text && hasOptions && (
        <Option
          title={text("chat.question.other")}
          description=""
          multiple={multi_select}
          chosen={other}
          disabled={disabled}
          onChoose={() => {
            isFieldAskedFor.current = !other;
            props.onOther();
          }}
        />
      )}
      {allow_free_text && (!hasOptions || other) && (
        <Field
          ref={focusAskedFor}
          kind="input"
          type={secret ? "password" : "text"}
          label={text("chat.question.answerLabel")}
          value={free}
          autoComplete="off"
          private
          disabled={disabled}
          onChange={props.onFree}
        />
      )}
      {question.number && (
        <p className="text-caption text-secondary">{text(`chat.question.number.${question.number}`)}</p>
      )}
      {LIMITS.map((limit) => {
        const count = limits[limit];
        if (count === null) return null;
        return (
          <p key={limit} className="text-caption text-secondary">
            {text(questionValidationKey(limit), { count })}
          </p>
        );
      })}
    </fieldset>
  );
}

interface OptionProps {
  readonly title: string;
  readonly description: string;
  readonly multiple: boolean;
  readonly chosen: boolean;
  readonly disabled: boolean;
  readonly onChoose: () => void;
}

function Option({ title, description, multiple, chosen, disabled, onChoose }: OptionProps) {
  const look = `w-full py-space-8 text-left ${optionClass(chosen)}`;
  const words = (
    <span className="wrap-anywhere flex min-w-0 flex-col gap-space-2">
      <span className="font-semibold">{title}</span>
      {description !== "" && <span className="font-normal text-secondary">{description}</span>}
    </span>
  );
  if (multiple)
    return (
      <Checkbox
        track="chat.question.multiple"
        checked={chosen}
        disabled={disabled}
        onChange={onChoose}
        className={look}
      >
        {words}
      </Checkbox>
    );
  return (
    <BaseButton
      track="chat.question.single"
      pressed={chosen}
      disabled={disabled}
      onClick={onChoose}
      className={`transition-colors duration-(--duration-fast) ease-out disabled:opacity-60 ${look}`}
    >
      <span className="flex items-center justify-between gap-space-8">
        {words}
        {chosen && <Icon name="check" className="text-accent-text" />}
      </span>
    </BaseButton>
  );
}
