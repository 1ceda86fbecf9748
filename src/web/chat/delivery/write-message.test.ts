import { limitsAsTold, limitsTextOrNone } from "@mivo/shared/records/limits-told";
import { expect, it } from "vitest";
import { pendingLimitChange } from "./write-message";

const told = (projectId: string | null, ...texts: readonly string[]) =>
  limitsTextOrNone(
    limitsAsTold(
      texts.map((text) => ({ id: text, value: { text } })),
      [],
      projectId,
    ),
  );

it.each([
  ["nothing to a coworker who knows its limits", told(null), told(null), undefined],
  ["a new limit as a change", told("garden"), told("garden", "Never delete files"), true],
  [
    "how limits are changed in the project that the chat moved into as none",
    told(null),
    told("garden"),
    false,
  ],
  [
    "limits to a coworker who hears of them for the first time as none",
    null,
    told("garden", "Never push"),
    false,
  ],
])("tells %s", (_, delivered, current, changed) => {
  const limit_context = { delivered, current, submission: null };
  expect(pendingLimitChange({ limit_context })?.changed).toBe(changed);
});
