import { expect, it } from "vitest";
import { headerFold } from "./fold";

it("folds the avatars once they would take the title's room", () => {
  const widths = { avatar: 120, details: 32, menu: 32, tasks: 100 };
  expect([0, 400, 411, 412].map((available) => headerFold(available, widths))).toEqual([
    false,
    true,
    true,
    false,
  ]);
  expect(headerFold(300, { ...widths, tasks: 0 })).toBe(false);
});
