import { expect, it } from "vitest";
import { isOnlyOlderHistory } from "../turn-list";
import { followTurnKeys, grewAtFront, NO_TURN_KEYS } from "./turn-keys";

const shown = (keys: string, trailing: boolean, before = NO_TURN_KEYS) =>
  followTurnKeys(before, keys.split(" ").filter(Boolean), trailing);

it.each([
  [
    "the first message takes the place of what waited",
    "tail:empty",
    "local:1",
    false,
    { "local:1": "tail:empty" },
  ],
  ["so does a later one, with something behind it", "a tail:a", "a b tail:b", true, { b: "tail:a" }],
  ["what still trails is no turn", "a tail:a", "a tail:x", true, {}],
  ["a turn that was there before keeps its own key", "a b tail:b", "a b", false, {}],
  ["also when older turns arrive with it", "a tail:a", "z a b", false, { b: "tail:a" }],
  ["another chat's turns inherit nothing", "a tail:a", "x y", false, {}],
])("%s", (_, before, after, trailing, aliases) => {
  const next = shown(after, trailing, shown(before, true));
  expect(Object.fromEntries(next.aliases)).toEqual(aliases);
});

it("keeps an alias for as long as its turn is there", () => {
  const first = shown("a b", false, shown("a tail:a", true));
  const second = shown("a b c", false, first);
  expect([...second.aliases]).toEqual([["b", "tail:a"]]);
  expect([...shown("a c", false, second).aliases]).toEqual([]);
});

it("tells older history from news", () => {
  expect(grewAtFront(["b", "c"], ["a", "b", "c"])).toBe(true);
  expect(grewAtFront(["b", "c"], ["b", "c", "d"])).toBe(false);
  const range = (first: number, last: number, pending = false) => ({ first, last, pending });
  const isOlder = (before: ReturnType<typeof range>, now: ReturnType<typeof range>) =>
    isOnlyOlderHistory({ keys: ["b"], range: before }, { keys: ["b", "c"], range: now });
  expect(isOlder(range(5, 9, true), range(1, 9))).toBe(true);
  expect(isOlder(range(5, 9, true), range(5, 9))).toBe(true);
  expect(isOlder(range(5, 9), range(5, 9))).toBe(false);
  expect(isOlder(range(5, 9), range(1, 10))).toBe(false);
});
