import type {
  CreateElicitationRequest,
  CreateElicitationResponse,
  ElicitationPropertySchema,
  ElicitationSchema,
  EnumOption,
} from "@agentclientprotocol/sdk";
import { numberIn, type Question, type QuestionAnswers } from "@mivo/shared/runtime/protocol/questions";
import type { AgentQuestions } from "./agent";

// The protocol asks with a form; a chat shows each of its fields as a question.

interface FormField {
  readonly question: Question;
  /** The form's value of the answers given to the question. */
  value(answers: readonly string[]): string | number | boolean | string[];
}

const NO_LIMITS = { min_selections: null, max_selections: null, min_length: null, max_length: null };

/** Null for a request that has no form, or one with a field that no question can stand for. */
export function readForm(request: CreateElicitationRequest) {
  if (request.mode !== "form" || !("requestedSchema" in request)) return null;
  const { properties = {}, required } = request.requestedSchema as ElicitationSchema;
  const ownAnswers = ownAnswerFields(properties);
  const asked = Object.entries(properties).filter(([id]) => ![...ownAnswers.values()].includes(id));
  const fields = new Map<string, FormField>();
  for (const [id, property] of asked) {
    const isRequired = required?.includes(id) ?? false;
    const field = readField(id, property, asked.length === 1 ? request.message : null, isRequired);
    if (!field) return null;
    const { question } = field;
    const allow_free_text = question.allow_free_text || ownAnswers.has(id);
    fields.set(id, { ...field, question: { ...question, allow_free_text } });
  }
  if (fields.size === 0) return null;
  // Claude and Codex only say there that they have questions.
  const saysMore = fields.size > 1 && ownAnswers.size === 0 && !Object.values(properties).some(markOf);
  const questions: AgentQuestions = {
    questions: [...fields.values()].map(({ question }, index) =>
      saysMore && index === 0 ? { ...question, text: `${request.message} ${question.text}` } : question,
    ),
    limits: { max_questions: null, max_options: null },
  };
  const reply = (answers: QuestionAnswers | null): CreateElicitationResponse => {
    if (!answers) return { action: "cancel" };
    const content: Record<string, ReturnType<FormField["value"]>> = {};
    for (const [id, { question, value }] of fields) {
      const ownField = ownAnswers.get(id);
      const isOwn = (answer: string) =>
        ownField !== undefined && !question.options.some(({ label }) => label === answer);
      const given = answers[id] ?? [];
      const chosen = given.filter((answer) => !isOwn(answer));
      if (chosen.length > 0) content[id] = value(chosen);
      if (ownField !== undefined && chosen.length < given.length)
        content[ownField] = given.filter(isOwn).join(", ");
    }
    return { action: "accept", content };
  };
  return { questions, reply };
}

type Properties = Readonly<Record<string, ElicitationPropertySchema>>;

/**
 * A field of a form cannot have options and take an answer of one's own, so apps put a field for that behind it. Gives
 * the second field's id by the first one's.
 */
function ownAnswerFields(properties: Properties): ReadonlyMap<string, string> {
  const ids = Object.keys(properties);
  const hasOptions = (id: string) => {
    const {
      enum: values,
      oneOf,
      items,
    } = properties[id] as Partial<Record<"enum" | "oneOf" | "items", unknown>>;
    return Boolean(values ?? oneOf ?? items);
  };
  return new Map(
    ids.flatMap((id, index) => {
      const next = ids[index + 1];
      if (!next?.startsWith(`${id}_`) || properties[next]?.type !== "string") return [];
      return hasOptions(id) && !hasOptions(next) ? [[id, next] as const] : [];
    }),
  );
}

/** Codex marks its fields, whose titles are the questions. */
interface CodexMark {
  readonly codex?: { readonly isSecret?: boolean };
}

const markOf = (property: ElicitationPropertySchema) =>
  (property as { readonly _meta?: CodexMark | null })._meta?.codex;

function readField(
  id: string,
  property: ElicitationPropertySchema,
  message: string | null,
  required: boolean,
): FormField | null {
  const { title, description } = property as {
    readonly title?: string | null;
    readonly description?: string | null;
  };
  const mark = markOf(property);
  const text = (mark ? title : message || description || title) || id;
  const header = (mark ? description : title) ?? null;
  const question = (more: Partial<Question>): Question => ({
    id,
    text,
    required,
    header: header === text ? null : header,
    secret: mark?.isSecret ?? false,
    options: [],
    multi_select: false,
    allow_free_text: true,
    limits: NO_LIMITS,
    ...more,
  });
  switch (property.type) {
    case "string": {
      const field = property as Extract<ElicitationPropertySchema, { type: "string" }> & {
        enum?: string[] | null;
        oneOf?: EnumOption[] | null;
        minLength?: number | null;
        maxLength?: number | null;
      };
      const choices = readChoices(field.oneOf ?? field.enum);
      if (choices)
        return { question: question(choices.shown), value: ([answer = ""]) => choices.valueOf(answer) };
      const limits = {
        ...NO_LIMITS,
        min_length: field.minLength ?? null,
        max_length: field.maxLength ?? null,
      };
      return { question: question({ limits }), value: ([answer = ""]) => answer };
    }
    case "array": {
      const field = property as {
        items?: { enum?: string[]; anyOf?: EnumOption[] };
        minItems?: number | null;
        maxItems?: number | null;
      };
      const choices = readChoices(field.items?.anyOf ?? field.items?.enum);
      if (!choices) return null;
      const limits = {
        ...NO_LIMITS,
        min_selections: field.minItems ?? null,
        max_selections: field.maxItems ?? null,
      };
      return {
        question: question({ ...choices.shown, multi_select: true, limits }),
        value: (answers) => answers.map(choices.valueOf),
      };
    }
    case "boolean": {
      const options = ["Yes", "No"].map((label) => ({ label, description: null }));
      return {
        question: question({ options, allow_free_text: false }),
        value: ([answer]) => answer === "Yes",
      };
    }
    case "number":
    case "integer": {
      const number = property.type === "integer" ? "whole" : "any";
      return { question: question({ number }), value: ([answer = ""]) => numberIn(answer) ?? answer };
    }
    default:
      return null;
  }
}

/** The options by label, which the person sees, and back to the values that the form wants. */
function readChoices(choices: readonly (string | EnumOption)[] | null | undefined) {
  if (!choices?.length) return null;
  const values = new Map<string, string>();
  const options = choices.flatMap((choice) => {
    const {
      const: value,
      title,
      description,
    } = typeof choice === "string" ? { const: choice, title: choice, description: null } : choice;
    const label = values.has(title) ? value : title;
    if (label === "" || values.has(label)) return [];
    values.set(label, value);
    return [{ label, description: description ?? null }];
  });
  return {
    shown: { options, allow_free_text: false },
    valueOf: (label: string) => values.get(label) ?? label,
  };
}
