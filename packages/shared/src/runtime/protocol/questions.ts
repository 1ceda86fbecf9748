import { z } from "zod";
import { allDistinct } from "../../values/distinct";
import { RequestIdSchema } from "./ids";

/** Null sets no limit. */
const LimitSchema = z.int().min(0).nullable();

export const QuestionSchema = z.strictObject({
  id: z.string().min(1),
  header: z.string().nullable(),
  text: z.string().min(1),
  options: z.array(z.strictObject({ label: z.string().min(1), description: z.string().nullable() })),
  multi_select: z.boolean(),
  allow_free_text: z.boolean(),
  required: z.boolean(),
  /** The answer is a number, or a whole one. */
  number: z.enum(["any", "whole"]).optional(),
  /** The answer is typed into a masked field and never shown again. */
  secret: z.boolean(),
  limits: z.strictObject({
    min_selections: LimitSchema,
    max_selections: LimitSchema,
    min_length: LimitSchema,
    max_length: LimitSchema,
  }),
});
export type Question = z.infer<typeof QuestionSchema>;

/** What a session asks the person: one or more questions that are answered together. */
export const QuestionPayloadSchema = z
  .strictObject({
    request_id: RequestIdSchema,
    questions: z.array(QuestionSchema).min(1),
    limits: z.strictObject({ max_questions: LimitSchema, max_options: LimitSchema }),
    /** Milliseconds since the epoch. */
    expires_at: z.int().min(0),
  })
  .refine(
    ({ questions }) =>
      allDistinct(questions.map(({ id }) => id)) &&
      questions.every(({ options }) => allDistinct(options.map(({ label }) => label))),
    "question IDs and option labels must be unique",
  );
export type QuestionPayload = z.infer<typeof QuestionPayloadSchema>;

/** The answers by question id: the labels of chosen options, and free text as written. */
export const QuestionAnswersSchema = z.record(z.string().min(1), z.array(z.string().min(1)));
export type QuestionAnswers = z.infer<typeof QuestionAnswersSchema>;

export const QuestionReplySchema = z.strictObject({
  request_id: RequestIdSchema,
  answers: QuestionAnswersSchema,
});
export type QuestionReply = z.infer<typeof QuestionReplySchema>;

export const QuestionResolutionSchema = z.discriminatedUnion("state", [
  z.strictObject({
    request_id: RequestIdSchema,
    state: z.literal("answered"),
    answers: QuestionAnswersSchema,
  }),
  z.strictObject({
    request_id: RequestIdSchema,
    state: z.enum(["expired", "cancelled"]),
    answers: z.null(),
  }),
]);
export type QuestionResolution = z.infer<typeof QuestionResolutionSchema>;

/** Whether these answers may be sent as the reply to the request. */
export function validQuestionAnswers(request: QuestionPayload, answers: unknown): boolean {
  const read = QuestionAnswersSchema.safeParse(answers);
  if (!read.success) return false;
  const { questions, limits } = request;
  const given = new Map(Object.entries(read.data));
  return (
    [...given.keys()].every((id) => questions.some((question) => question.id === id)) &&
    within(questions.length, null, limits.max_questions) &&
    questions.every(
      (question) =>
        within(question.options.length, null, limits.max_options) &&
        answersFit(question, given.get(question.id) ?? []),
    )
  );
}

/** The number that a person has written, also with a comma; null for all else. */
export function numberIn(answer: string): number | null {
  const text = answer.trim().replace(/^([-+]?\d+),(\d+)$/, "$1.$2");
  return /^[-+]?(?:\d+\.?\d*|\.\d+)$/.test(text) ? Number(text) : null;
}

function isNumber(answer: string, kind: NonNullable<Question["number"]>): boolean {
  const number = numberIn(answer);
  return number !== null && (kind === "any" || Number.isInteger(number));
}

function answersFit(question: Question, answers: readonly string[]): boolean {
  const { limits, options, number } = question;
  if (answers.length === 0) return !question.required;
  return (
    (question.multi_select || answers.length === 1) &&
    allDistinct(answers) &&
    (number === undefined || answers.every((answer) => isNumber(answer, number))) &&
    within(answers.length, limits.min_selections, limits.max_selections) &&
    (question.allow_free_text || answers.every((answer) => options.some(({ label }) => label === answer))) &&
    // In code points: an emoji counts as the one character that the person sees.
    answers.every((answer) => within([...answer].length, limits.min_length, limits.max_length))
  );
}

function within(count: number, min: number | null, max: number | null): boolean {
  return (min === null || count >= min) && (max === null || count <= max);
}
