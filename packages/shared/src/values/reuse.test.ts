import { expect, it } from "vitest";
import { reuseUnchanged } from "./reuse";

const row = (id: string, count = 0) => ({ id, tags: ["a"], count });

it("keeps every part that says what it said before, wherever it stands now", () => {
  const before = { rows: [row("x"), row("y")], total: 2 };
  const same = reuseUnchanged(before, { rows: [row("x"), row("y")], total: 2 });
  expect(same).toBe(before);

  const next = reuseUnchanged(before, { rows: [row("new"), row("x"), row("y", 1)], total: 3 });
  expect(next).toEqual({ rows: [row("new"), row("x"), row("y", 1)], total: 3 });
  expect(next.rows[1]).toBe(before.rows[0]);
  expect(next.rows[2]?.tags).toBe(before.rows[1]?.tags);
});

it.each<[before: unknown, next: unknown]>([
  [{ a: 1, b: undefined }, { a: 1 }],
  [[1, 2], [1]],
  [
    [row("x"), row("y")],
    [row("y"), row("x")],
  ],
  [{ list: [] }, { list: {} }],
])("takes %o for another value than %o", (before, next) => {
  const reused = reuseUnchanged(before, next);
  expect(reused).not.toBe(before);
  expect(reused).toStrictEqual(next);
});
