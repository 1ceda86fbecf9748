/*
 * Checks that a limit is found by its text, with the chat's scope choosing between limits of the
 * same text, and that kind and link follow from that choice.
 */
import type { HardLimit } from "@mivo/shared/records/hard-limit";
import { expect, it } from "vitest";
import { limitHref, limitPolicyKind } from "./links";

const limit = (text: string, owner: Partial<HardLimit>, kind: string | null = null) => ({
  value: { text, coworker_id: null, project_id: null, ...owner, policy: kind && { kind } } as HardLimit,
});
/**
 * The first two share a text, so only the scope tells them apart. The project's has no policy, so
 * "useTool" in the first case comes from the fallback.
 */
const limits = [
  limit("No mail", { coworker_id: "ada" }, "sendMessage"),
  limit("No mail", { project_id: "tour" }),
  limit("No files", { project_id: "other" }, "editFiles"),
];
const inProject = { coworkerId: "ada", projectId: "tour" };
const alone = { coworkerId: "ada", projectId: null };

it.each([
  ["the project's before the coworker's", "No mail", inProject, "useTool", "#/project/tour/limits"],
  ["the coworker's outside a project", "No mail", alone, "sendMessage", "#/coworker/ada/profile"],
  ["none of another project", "No files", inProject, null, "#/coworker/ada/profile"],
  ["none where nobody knows whose chat it is", "No mail", null, null, "#/coworkers"],
])("finds a limit by its text: %s", (_, text, scope, kind, href) => {
  expect(limitPolicyKind(text, scope, limits, "useTool")).toBe(kind);
  expect(limitHref(text, scope, limits)).toBe(href);
});
