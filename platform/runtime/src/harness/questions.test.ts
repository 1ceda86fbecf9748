import type { CreateElicitationRequest } from "@agentclientprotocol/sdk";
import { expect, it } from "vitest";
import { readForm } from "./questions";

const oneOf = ["Red", "Blue"].map((colour) => ({ const: colour, title: colour }));

/** As Claude Code and Codex ask them. */
const forms = {
  claude: {
    message: "Which colour?",
    properties: {
      question_0: { type: "string", title: "Colour", oneOf },
      question_0_custom: { type: "string", title: "Other", description: "Type your own answer." },
    },
  },
  codex: {
    message: "Codex needs your input to continue.",
    properties: {
      colour: { type: "string", title: "Which colour?", description: "Colour", oneOf, _meta: { codex: {} } },
      colour_note: { type: "string", title: "Additional answer or note", _meta: { codex: {} } },
    },
  },
};

it.each([
  ["claude", "Blue", { question_0: "Blue" }],
  ["claude", "Green", { question_0_custom: "Green" }],
  ["codex", "Green", { colour_note: "Green" }],
] as const)("asks one question for the form of %s, which may be answered with %s", (app, answer, content) => {
  const { message, properties } = forms[app];
  const request = { mode: "form", sessionId: "s", message, requestedSchema: { type: "object", properties } };
  const form = readForm(request as CreateElicitationRequest);
  const [question, ...others] = form?.questions.questions ?? [];
  expect(others).toEqual([]);
  expect(question).toMatchObject({ text: "Which colour?", header: "Colour", allow_free_text: true });
  expect(form?.reply({ [question?.id ?? ""]: [answer] })).toEqual({ action: "accept", content });
});

it("keeps what a form says beside its fields, and takes a number as a number", () => {
  const properties = {
    guests: { type: "integer", title: "Guests" },
    where: { type: "string", title: "Where" },
  };
  const asked = { message: "Plan the dinner.", requestedSchema: { type: "object", properties } };
  const form = readForm({ mode: "form", sessionId: "s", ...asked } as CreateElicitationRequest);
  expect(form?.questions.questions).toMatchObject([
    { text: "Plan the dinner. Guests", number: "whole" },
    { text: "Where" },
  ]);
  const content = { guests: 20, where: "Here" };
  expect(form?.reply({ guests: [" 20"], where: ["Here"] })).toEqual({ action: "accept", content });
});
