/*
 * Runs typed names through the normalising and then the check, in the order that the dialog has.
 */
import { normaliseSecretName } from "@mivo/shared/connectors/credentials";
import { expect, it } from "vitest";
import { secretNameError } from "./secret-names";

it.each([
  ["shop api-key", "SHOP_API_KEY", null],
  ["", "", null],
  ["2fa", "2FA", "invalid"],
  ["mivo_log", "MIVO_LOG", "invalid"],
  ["token", "TOKEN", "taken"],
])("takes %j for a name", (typed, name, error) => {
  expect(normaliseSecretName(typed)).toBe(name);
  // "Token" is in mixed case, so TOKEN counts as taken only if case is ignored.
  expect(secretNameError(name, ["Token"])).toBe(error);
});
