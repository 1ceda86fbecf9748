/*
 * Checks how a refused argument is found from an error, and how the list of runtime breadcrumbs is
 * bounded and emptied. The list is shared by the whole module and the second test expects exact
 * contents, so it must start empty.
 */
import { expect, it } from "vitest";
import type { RuntimeErrorData } from "../runtime/protocol/errors";
import {
  forgetRuntimeBreadcrumbs,
  RuntimeBreadcrumbListSchema,
  recordLimitFileRebuilt,
  recordRefusal,
  recordSkippedEvent,
  refusedFieldPath,
  runtimeBreadcrumbs,
} from "./refusals";

const refusal = (message: string, details?: RuntimeErrorData["details"]): RuntimeErrorData => ({
  code: "invalid_params",
  message,
  ...(details && { details }),
});

// The rows show an order of precedence. A field that is among the arguments wins over the message;
// "host" is not among them, so the message decides, and there the later "model" beats "cwd".
it.each<[string, RuntimeErrorData, string | null]>([
  ["the first issue", refusal("", { issues: [{ path: ["skill_dirs", "0"] }] }), "skill_dirs.0"],
  ["the named field", refusal("model", { field: "cwd" }), "cwd"],
  ["the last word of the message", refusal("cwd does not fit the model", { field: "host" }), "model"],
  ["whole words only", refusal("cwd is no cwd_path, nor remodelled"), "cwd"],
  ["nothing", refusal("Refused"), null],
])("finds the refused argument by %s", (_by, error, field) => {
  expect(refusedFieldPath(error, { cwd: "/tmp", model: "opus" })).toBe(field);
});

it("keeps the newest twenty refusals, all fit for a report however long their field", () => {
  const first = recordRefusal("spawn", refusal("", { issues: [{ path: ["a".repeat(200)] }] }), {});
  const second = recordRefusal("spawn", refusal("", { issues: [{ path: [""] }] }), {});
  recordSkippedEvent("t".repeat(70), "k".repeat(70));
  recordLimitFileRebuilt();
  // Parsing with the list schema proves the limits: 200 characters are cut to 128, and the two
  // halves of a skipped event to 60 each, 121 with the slash.
  expect(RuntimeBreadcrumbListSchema.parse(runtimeBreadcrumbs()).map(({ data }) => data.field)).toEqual([
    "a".repeat(128),
    null,
    `${"t".repeat(60)}/${"k".repeat(60)}`,
    null,
  ]);

  // Seventeen more after the first four make 21, so just the oldest has to go. The second is still
  // there to be forgotten, which leaves 19.
  for (let count = 4; count <= 20; count++) recordLimitFileRebuilt();
  expect(runtimeBreadcrumbs()).toHaveLength(20);
  expect(runtimeBreadcrumbs()).not.toContain(first);
  forgetRuntimeBreadcrumbs([second]);
  expect(runtimeBreadcrumbs()).toHaveLength(19);
});
