/*
 * Runs validQuestionAnswers over a table of requests and answers. Each request holds a single
 * question with the ID "q", which a row changes only in what it is about. Besides the rules of the
 * question, the rows cover answers that fail before any rule is applied, because they do not have
 * the shape of lists of non-empty texts by question ID.
 */
import { expect, it } from "vitest";
import { type QuestionPayload, validQuestionAnswers } from "./questions";

type Question = QuestionPayload["questions"][number];

/**
 * The limits come as an argument of their own and are merged last, so a case can set one and keep
 * null, which is no limit, for the others. The expiry of 0 does no harm, as the validation does
 * not look at the time.
 */
function request(question: Partial<Question>, limits: Partial<Question["limits"]> = {}): QuestionPayload {
  return {
    request_id: "req_0192f3a1-7c4e-7abc-8def-0123456789ab",
    questions: [
      {
        id: "q",
        header: null,
        text: "Which?",
        options: ["Blue", "Green", "Red"].map((label) => ({ label, description: null })),
        multi_select: false,
        allow_free_text: false,
        required: false,
        secret: false,
        ...question,
        limits: { min_selections: null, max_selections: null, min_length: null, max_length: null, ...limits },
      },
    ],
    limits: { max_questions: null, max_options: null },
    expires_at: 0,
  };
}

const required = request({ required: true });
/**
 * Not required, so no answer at all passes although two are the minimum: the limits apply only
 * once something is chosen.
 */
const several = request({ multi_select: true }, { min_selections: 2, max_selections: 2 });
/**
 * Both limits are 2, so only a length of exactly two characters passes. Two emoji are four UTF-16
 * units but two code points, and so they fit.
 */
const free = request({ allow_free_text: true }, { min_length: 2, max_length: 2 });

// Rows that fail should break one rule only. "Blue" twice meets the count of two and fails as a
// repetition; with too many options the answer itself is right, but three options exceed the
// maximum of 2. "2,5" is read as 2.5, which is a number but not a whole one.
it.each([
  ["one option", required, { q: ["Blue"] }, true],
  ["no answer to a required question", required, {}, false],
  ["two answers where one is asked for", required, { q: ["Blue", "Red"] }, false],
  ["an answer to another question", required, { q: ["Blue"], other: ["Red"] }, false],
  ["own words where only options count", required, { q: ["Pink"] }, false],
  ["an empty answer", free, { q: [""] }, false],
  ["no list", required, { q: "Blue" }, false],
  ["nothing, whatever the minimum", several, {}, true],
  ["fewer than the minimum", several, { q: ["Blue"] }, false],
  ["as many as asked for", several, { q: ["Blue", "Red"] }, true],
  ["more than the maximum", several, { q: ["Blue", "Red", "Green"] }, false],
  ["the same twice", several, { q: ["Blue", "Blue"] }, false],
  ["two emoji as two characters", free, { q: ["🦊🦊"] }, true],
  ["too long an answer", free, { q: ["abc"] }, false],
  [
    "a number in words",
    request({ allow_free_text: true, options: [], number: "any" }),
    { q: ["twenty"] },
    false,
  ],
  [
    "a number with a comma",
    request({ allow_free_text: true, options: [], number: "any" }),
    { q: ["2,5"] },
    true,
  ],
  ["half a guest", request({ allow_free_text: true, options: [], number: "whole" }), { q: ["2.5"] }, false],
  ["too many options", { ...required, limits: { max_questions: 1, max_options: 2 } }, { q: ["Blue"] }, false],
])("answers with %s", (_case, asked, answers, valid) => {
  expect(validQuestionAnswers(asked, answers)).toBe(valid);
});
