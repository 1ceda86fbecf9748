import { expect, it } from "vitest";
import { type KeyPress, matchesAccelerator } from "./accelerators";

const press = (key: string, held: Partial<KeyPress> = {}): KeyPress => ({
  key,
  code: "",
  ctrlKey: false,
  metaKey: false,
  altKey: false,
  shiftKey: false,
  ...held,
});
const ctrl = { ctrlKey: true };

it.each([
  ["CommandOrControl+R", press("r", ctrl), true],
  ["CommandOrControl+R", press("R", { ...ctrl, shiftKey: true }), false],
  ["CommandOrControl+R", press("r"), false],
  ["CommandOrControl+Shift+B", press("B", { ...ctrl, shiftKey: true }), true],
  // On one keyboard the sign needs Shift, on another it does not.
  ["CommandOrControl+Plus", press("+", { ...ctrl, shiftKey: true }), true],
  ["CommandOrControl+Plus", press("+", ctrl), true],
  ["CommandOrControl+-", press("-", ctrl), true],
  ["CommandOrControl+0", press("0", { ...ctrl, code: "Numpad0" }), false],
  ["CommandOrControl+num0", press("0", { ...ctrl, code: "Numpad0" }), true],
  ["CommandOrControl+numadd", press("+", { ...ctrl, code: "NumpadAdd" }), true],
  ["Command+,", press(",", ctrl), false],
])("%s: %o %s", (accelerator, pressed, expected) => {
  expect(matchesAccelerator(accelerator, pressed, false)).toBe(expected);
});

it("takes the command key on a Mac", () => {
  expect(matchesAccelerator("CommandOrControl+N", press("n", { metaKey: true }), true)).toBe(true);
  expect(matchesAccelerator("CommandOrControl+N", press("n", ctrl), true)).toBe(false);
});
