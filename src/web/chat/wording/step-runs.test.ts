import { expect, it } from "vitest";
import {
  answer,
  ask,
  call,
  eventsOf,
  result,
  type Step,
  stopped,
  text,
  unanswered,
  uuid,
} from "../../stores/sample-session";
import { buildTranscript } from "../transcript/model/model";
import { inputOf } from "../transcript/model/sample-input";
import { createStepFolder, groupSteps } from "./step-runs";

const finished = (id: string): readonly Step[] => [call(id), result(id)];

const cases: readonly [name: string, steps: readonly Step[], running: boolean, entries: readonly string[]][] =
  [
    ["three finished", [...finished("a"), ...finished("b"), ...finished("c")], false, ["run of 3"]],
    ["one between texts", [text("x"), ...finished("a"), text("y")], true, ["text", "step", "text"]],
    ["one finished, while more may come", finished("a"), true, ["run of 1"]],
    ["one that runs", [call("a")], true, ["run of 1, live"]],
    ["one that was stopped", [call("a"), stopped], false, ["step"]],
    [
      "one that asks, behind others",
      [...finished("a"), ...finished("b"), call("c", "Bash", "ls"), ask(1, "Bash", "ls")],
      true,
      ["run of 2", "step"],
    ],
    [
      "one that the person declined, and which never ran",
      [...finished("a"), ...finished("b"), call("c", "Bash", "ls"), ask(1, "Bash", "ls"), answer(1, "deny")],
      false,
      ["run of 2", "step"],
    ],
    [
      "two that nobody allowed before the work ended",
      [1, 2].flatMap((id) => [call(`${id}`, "Bash", "ls"), ask(id, "Bash", "ls"), unanswered(id)]),
      false,
      ["step", "step"],
    ],
  ];

it.each(cases)("folds %s", (_name, steps, running, entries) => {
  const { turns } = buildTranscript(inputOf(eventsOf(steps), { openRequestId: `req_${uuid(1)}` }));
  const groups = groupSteps(turns[0]?.items ?? [], false, running);
  expect(
    groups.map((entry) =>
      entry.type === "item" ? entry.item.type : `run of ${entry.steps.length}${entry.live ? ", live" : ""}`,
    ),
  ).toEqual(entries);
});

it("folds a list that grows like one that is new, and leaves what stands before as it was", () => {
  const steps = [text("x"), ...finished("a"), ...finished("b"), text("y"), ...finished("c"), call("d")];
  const items = buildTranscript(inputOf(eventsOf(steps))).turns[0]?.items ?? [];
  const fold = createStepFolder(false, true);
  const seen = items.map((_, index) => {
    const shown = items.slice(0, index + 1);
    const entries = fold(shown);
    expect(entries).toEqual(groupSteps(shown, false, true));
    return entries;
  });
  const [before, after] = seen.slice(-2);
  expect(after).toHaveLength(4);
  for (const index of [0, 1, 2]) expect(after?.[index]).toBe(before?.[index]);
});
