import { expect, it } from "vitest";
import "../../i18n/testing";
import { translate } from "../../i18n/translate";
import type { I18n } from "../../i18n/use-i18n";
import type { BrowserChoices } from "../transcript/model/model";
import { answerSummary, CHROME_CONFIRM_OPTION } from "./questions";

const text: I18n["text"] = (key, values = {}) => translate(key, values, "en", "en");
const choices: BrowserChoices = new Map([
  ["Work (a1)", { label: "Work", onThisComputer: true }],
  ["Home (b2)", { label: "Home", onThisComputer: false }],
  ["Home (c3)", { label: "Home", onThisComputer: false }],
]);

const cases: readonly [answers: readonly string[], options: readonly string[], summary: string][] = [
  [["Work (a1)", "Home (b2)"], ["Work (a1)", "Home (b2)"], "Work · This computer, Home"],
  [["Home (b2)"], ["Home (b2)", "Home (c3)"], "Home (b2)"],
  [["Home (b2)"], ["Home (b2)", "Home"], "Home (b2)"],
  [[CHROME_CONFIRM_OPTION], [CHROME_CONFIRM_OPTION], "Confirm in Chrome"],
  [[CHROME_CONFIRM_OPTION], ["Yes"], CHROME_CONFIRM_OPTION],
];

it.each(cases)("sums up %j among %j", (answers, options, summary) => {
  const question = { options: options.map((label) => ({ label, description: null })), secret: false };
  expect(answerSummary(question, answers, text, choices)).toBe(summary);
  expect(answerSummary({ ...question, secret: true }, answers, text, choices)).toBe("Hidden answer");
});
