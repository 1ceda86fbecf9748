import { expect, it } from "vitest";
import { isNamedByContext } from "./conversation-context";

const CONTEXT = "You can propose projects,\nteammates and tasks.\n\nYour Runtime session id is 1.";

it.each([
  ["You can propose projects, teammates…", CONTEXT, true],
  ["You can propose projects, teammates and tasks. Your", CONTEXT, true],
  ["Plan the garden", CONTEXT, false],
  ["…", CONTEXT, false],
  ["You can propose projects", null, false],
])("knows the title that an app has taken from what Mivo told it: %s", (title, context, expected) => {
  expect(isNamedByContext(title, context)).toBe(expected);
});
