/*
 * Compares equal, different and empty texts; unequal lengths must give false, not an error.
 */
import { expect, it } from "vitest";
import { secretsEqual } from "./secrets-equal";

it.each([
  ["a", "a", true],
  ["a", "b", false],
  ["a", "aa", false],
  ["", "", true],
])("compares %j with %j: %s", (one, other, equal) => expect(secretsEqual(one, other)).toBe(equal));
