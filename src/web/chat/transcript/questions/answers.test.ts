import type { Question } from "@mivo/shared/runtime/protocol/questions";
import { expect, it } from "vitest";
import { chooseOption, draftAnswers, toggleOther, typeAnswer, withoutSecrets } from "./answers";

const question = (id: string, more: Partial<Question> = {}): Question => ({
  id,
  header: null,
  text: "Which date?",
  options: [
    { label: "Paid", description: null },
    { label: "Placed", description: null },
  ],
  multi_select: false,
  allow_free_text: true,
  required: true,
  secret: false,
  limits: { min_selections: null, max_selections: null, min_length: null, max_length: null },
  ...more,
});

const UNTOUCHED = { selected: new Map(), typed: new Map(), other: new Set<string>() };

it("takes one answer where one is asked for: an option or the person's own words", () => {
  const date = question("date");
  let draft = chooseOption(chooseOption(UNTOUCHED, date, "Paid"), date, "Placed");
  expect(draftAnswers(draft, [date])).toEqual({ date: ["Placed"] });
  draft = toggleOther(draft, date);
  expect(draftAnswers(draft, [date])).toEqual({});
  draft = typeAnswer(draft, date, "Sent");
  expect(draftAnswers(draft, [date])).toEqual({ date: ["Sent"] });
  draft = chooseOption(draft, date, "Paid");
  expect(draftAnswers(draft, [date])).toEqual({ date: ["Paid"] });
  expect(draftAnswers(chooseOption(draft, date, "Paid"), [date])).toEqual({});
});

it("takes several where several are asked for, and keeps no secret", () => {
  const teams = question("teams", { multi_select: true });
  const key = question("key", { options: [], secret: true });
  let draft = chooseOption(chooseOption(UNTOUCHED, teams, "Paid"), teams, "Placed");
  draft = typeAnswer(typeAnswer(toggleOther(draft, teams), teams, "Sent"), key, "hunter2");
  expect(draftAnswers(draft, [teams, key])).toEqual({ teams: ["Paid", "Placed", "Sent"], key: ["hunter2"] });
  expect(draftAnswers(withoutSecrets(draft, [teams, key]), [teams, key])).toEqual({
    teams: ["Paid", "Placed", "Sent"],
  });
});
