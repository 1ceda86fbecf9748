import { expect, it } from "vitest";
import { composerFold } from "./footer-fold";

const widths = { hint: 200, mode: 100, modeIcon: 30, chip: 150, chipMin: 80 };

it.each([
  [0, "full full full"],
  [474, "full full full"],
  [473, "truncated full full"],
  [337, "hidden full full"],
  [265, "hidden icon full"],
  [195, "hidden icon truncated"],
  [20, "hidden icon truncated"],
])("folds what stands under the message box into %i pixels", (available, expected) => {
  const { hint, mode, chip } = composerFold({ ...widths, available });
  expect(`${hint} ${mode} ${chip}`).toBe(expected);
});
