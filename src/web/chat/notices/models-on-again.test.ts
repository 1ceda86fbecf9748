import { expect, it } from "vitest";
import { areModelsOnAgain } from "./models-on-again";

it.each([
  ["models_disabled", { models_off: true }, ["a", "b"], false],
  ["models_disabled", {}, ["b"], true],
  ["model_disabled", {}, ["a"], false],
  ["model_disabled", {}, ["b"], true],
  ["no_adapter", {}, [], false],
] as const)("knows when what was refused with %s (%o, off: %o) can go out", (reason, app, off, isOver) => {
  const failure = {
    code: "no_harness_available",
    message: "",
    details: { harness: "codex", reason },
  } as const;
  const facts = { harnesses: [{ id: "codex", ...app }], disabled: new Map([["codex", off]]), model: "a" };
  expect(areModelsOnAgain(failure, facts)).toBe(isOver);
});
