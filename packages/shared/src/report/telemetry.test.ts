/*
 * Guards the boundary of what the page may tell about itself. One test walks the schema
 * definitions to find objects that tolerate undeclared members; the other parses pairs of requests
 * that lie just inside and just outside a bound. The walk reads Zod's internal definitions, so it
 * also covers shapes for which no sample request is written here.
 */
import { expect, it } from "vitest";
import type { z } from "zod";
import { TelemetryRequestSchema, TelemetryResultSchema } from "./telemetry";

/** The paths of all objects within the shape that take undeclared members. */
function openObjects(schema: z.core.$ZodType, path = ""): string[] {
  const shape = (schema as z.core.$ZodTypes)._zod.def;
  switch (shape.type) {
    case "object": {
      // `z.strictObject` sets a catchall of type "never"; a plain `z.object` has no catchall and
      // drops unknown members, so it counts as open here.
      const isStrict = (shape.catchall as z.core.$ZodTypes | undefined)?._zod.def.type === "never";
      const inner = Object.entries(shape.shape).flatMap(([name, member]) =>
        openObjects(member, `${path}.${name}`),
      );
      // The object's own path comes before those inside it; an open object at the top would show
      // up as the empty string.
      return isStrict ? inner : [path, ...inner];
    }
    // Options, like array elements, add nothing to the path, so open objects in different request
    // types can yield the same path.
    case "union":
      return shape.options.flatMap((option) => openObjects(option, path));
    case "array":
      return openObjects(shape.element, path);
    case "optional":
    case "nullable":
      return openObjects(shape.innerType, path);
    // The walk ends at every other type, so the values of a record, such as `settings`, are not
    // looked into.
    default:
      return [];
  }
}

it("takes no undeclared member anywhere, but for the counts of proposals, which drop it", () => {
  expect(openObjects(TelemetryResultSchema)).toEqual([]);
  const counts = [".project", ".teammate", ".teammate_change", ".task"];
  expect(openObjects(TelemetryRequestSchema)).toEqual(counts);
  const count = { proposed: 1, approved: 1, removed: 0 };
  const settled = { type: "moment", name: "proposal_settled", outcome: "approved" };
  const kinds = { project: count, teammate: count, teammate_change: count, task: count };
  // The extra `name` inside `task` is accepted but must be gone from the result, so text placed
  // beside the counts does not travel on.
  expect(
    TelemetryRequestSchema.parse({ ...settled, ...kinds, task: { ...count, name: "Mail" } }),
  ).toStrictEqual({ ...settled, ...kinds });
});

const context = { locale: "en", zoom: 1, screen: "unknown" };
const handled = { type: "handled", site: "runtime.send", code: "forbidden", state: null, context };
const milestone = { type: "moment", name: "onboarding_milestone", seconds_since_signed_in: 3 };
const visit = { timestamp: 1, category: "navigation", data: { screen: "settings" } };
const refusal = {
  timestamp: 1,
  category: "runtime",
  data: { tool: "spawn", code: "forbidden", field: null },
};
const failure = {
  at: 1,
  kind: "failure",
  action: "chat",
  tool: "spawn",
  file: null,
  code: "x",
  reason: null,
};
const span = { sync_stage: "token", outcome: "ok", start_ms: 0, end_ms: 3_600_000 };
const trace = {
  type: "critical_trace",
  id: "6f1c2a52-0d4b-4f0e-9a51-3f0d5b7c9e10",
  path: "web.startup",
  stage: "success",
};
/**
 * Every element is the same object, which is enough for testing list lengths.
 */
const many = <T>(count: number, value: T) => Array.from({ length: count }, () => value);

// Each row holds a base request and two sets of members laid over it. The description row shows
// that trimming comes before the length check: 4000 characters between two spaces pass, while two
// spaces alone become empty and fail. Twelve path segments match the most that `schemaPathOf`
// emits.
it.each<[string, object, valid: object, invalid: object]>([
  ["site", handled, { site: "engines.finishInstall" }, { site: "Engines.install" }],
  ["activity", handled, { activity: many(100, visit) }, { activity: many(101, visit) }],
  ["refusals", handled, { breadcrumbs: many(20, refusal) }, { breadcrumbs: many(21, refusal) }],
  ["paths", handled, { paths: ["coworkers.#.name", "*", "coworkerId"] }, { paths: ["chats.Ana"] }],
  ["long paths", handled, { paths: [many(12, "a").join(".")] }, { paths: [many(13, "a").join(".")] }],
  ["adapter", handled, { harness_adapter: "acp" }, { harness_adapter: "mivo" }],
  [
    "exit code",
    handled,
    { update_failure: { stage: "install", install_exit_code: 255 } },
    { update_failure: { stage: "install", install_exit_code: 126 } },
  ],
  ["zoom", { type: "page" }, { context: { ...context, zoom: 0.25 } }, { context: { ...context, zoom: 0.2 } }],
  ["description", { type: "feedback" }, { description: ` ${"x".repeat(4000)} ` }, { description: "  " }],
  [
    "timeline",
    { type: "feedback", description: "x" },
    { timeline: many(1000, failure) },
    { timeline: [{ ...failure, code: "Secret" }] },
  ],
  [
    "startup",
    trace,
    { startup: { elapsed_ms: 5, spans: [span] } },
    { startup: { elapsed_ms: 5, spans: [{ ...span, end_ms: 3_600_001 }] } },
  ],
  ["feature", { type: "usage", kind: "action" }, { feature: "chat.composer.send" }, { feature: "Ana" }],
  [
    "value",
    { type: "usage", kind: "setting", feature: "settings.title" },
    { value: "pt-br" },
    { value: "pt-BR" },
  ],
  [
    "milestone",
    milestone,
    { milestone: "first_proposal_shown", turns_before: 0 },
    { milestone: "ai_apps_done", turns_before: 0 },
  ],
])("bounds the %s", (_what, request, valid, invalid) => {
  // The valid variant shows that the base is otherwise complete, so the refusal below comes from
  // the changed members. Comparing `error` with undefined makes a failure print the issues.
  expect(TelemetryRequestSchema.safeParse({ ...request, ...valid }).error).toBeUndefined();
  expect(TelemetryRequestSchema.safeParse({ ...request, ...invalid }).success).toBe(false);
});
