import { coworkerTools } from "@mivo/shared/runtime/protocol/tools/coworkers";
import { toolActivity, toolKind } from "@mivo/shared/tools/classify";
import { CLOSED_TO_COWORKERS } from "@mivo/shared/tools/tables";
import { expect, it } from "vitest";
import "../../i18n/testing";
import { getI18n } from "../../i18n/use-i18n";
import { describeToolFacts } from "../tools/facts";
import type { StepRecord, TranscriptItem } from "./model/model";
import { refusedStepTitle, stepNote, stepTitle } from "./step-notes";
import { parseTeamMessageBody, teamMessageText } from "./team-message";
import { splitTurn } from "./turn-body";

it("cuts a turn where the person wrote in between", () => {
  const item = (type: TranscriptItem["type"], key: string) =>
    ({ type, key, seq: 1, event: { kind: "browser" } }) as TranscriptItem;
  const pieces = splitTurn([item("text", "a"), item("history", "b"), item("input", "c"), item("step", "d")]);
  expect(pieces.map((piece) => ("key" in piece ? piece.key : piece.map(({ key }) => key)))).toEqual([
    ["a", "b"],
    "c",
    ["d"],
  ]);
});

it.each([
  ["Hello", "Hello"],
  ['{"message":"Hello","id":1}', "Hello"],
  ['{"id":1}', "Subject"],
  ['["Hello"]', "Subject"],
  ['"Hello"', "Hello"],
  ["42", "42"],
  ["true", "true"],
  ["", "Subject"],
])("shows what a coworker wrote to another as %j", (body, shown) => {
  expect(teamMessageText(body, parseTeamMessageBody(body), "Subject")).toBe(shown);
});

it.each([
  [{ result: null }, "stopped", "chat.step.stopped"],
  [{ result: null }, "failed", "chat.step.unfinished"],
  [{ result: "no", failed: true }, "failed", null],
  [{ result: "no", stoppedByMivo: "hard" }, "failed", "limits.blocked.protectHardLimitsDetail"],
  [
    { result: 'sudo: The "no new privileges" flag is set, which prevents sudo from running as root.' },
    "failed",
    "chat.step.noAdministrator",
  ],
  [
    { result: "touch: cannot touch '/home/a/.bashrc': Read-only file system" },
    "failed",
    "chat.step.closedPlace",
  ],
  [{ result: `Refused: ${CLOSED_TO_COWORKERS}` }, "failed", "chat.step.closedPlace"],
  [
    { result: "no", stoppedByApp: "Claude Code", safetyUndecided: true },
    "failed",
    "chat.step.safetyUndecided",
  ],
] as const)("says of the step %j that %s", (step, state, note) => {
  const facts = { state, agent: "Ana", lostBrowserTab: false };
  expect(stepNote(step as unknown as StepRecord, facts, (key) => key)).toBe(note);
});

it("says what a coworker tried where Mivo stopped a step before it ran", () => {
  const facts = describeToolFacts("runCommand", "Bash", '{"command":"rm -r /"}', "Garden");
  const step = { kind: "runCommand", facts, stoppedByMivo: "check", failed: true } as StepRecord;
  const title = refusedStepTitle(step, undefined, "Ana", getI18n().text);
  expect(title).toBe("Ana tried to run a command in Garden.");
});

it("has words for each tool that coworkers have", () => {
  const told = (tool: string, outcome: Partial<StepRecord>) => {
    const name = `mcp__mivo_runtime__${tool}`;
    const kind = toolKind("claude", name);
    const facts = describeToolFacts(kind, name, "", "");
    const title = toolActivity("claude", name, "");
    const step = { skill: null, failed: false, ...outcome, kind, facts, title } as StepRecord;
    return stepTitle(step, new Map(), getI18n().text);
  };
  for (const outcome of [{ result: null }, { result: "ok" }, { result: "no", failed: true }]) {
    const unknown = told("of_tomorrow", outcome);
    const wordless = Object.keys(coworkerTools).filter((tool) => told(tool, outcome) === unknown);
    expect(wordless).toEqual([]);
  }
});
