/*
 * Checks when a coworker's schedules are reported as blocked, with one AI app that is ready and
 * one that needs a login.
 */
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { expect, it } from "vitest";
import "../i18n/testing";
import { getI18n } from "../i18n/use-i18n";
import { scheduleBlockedText } from "./schedule-blocked";

/**
 * The cast lets the fake carry only these four fields.
 */
const app = (id: string, routing_reason: Harness["routing_reason"]) =>
  ({ id, routing_reason, enabled: true, quota: null }) as Harness;
const harnesses = [app("claude", "eligible"), app("codex", "not_logged_in")];

// An empty engine means the coworker has no app of its own. With no selection the ready app serves
// it; with only `codex` selected none does, and the general advice appears instead of a reason.
it.each<[engine: string, selected: readonly string[] | null, says: string | null]>([
  ["claude", null, null],
  ["", null, null],
  ["", ["codex"], "Enable an AI app in Settings and check that you’re logged in, then try again."],
  ["codex", ["claude", "codex"], "Ada’s schedule won’t run until ChatGPT is ready: Log in"],
  ["codex", null, "Ada’s schedule won’t run until ChatGPT is ready: Log in"],
])("says why schedules of a coworker on %j won't run while the person uses %j", (engine, selected, says) => {
  const told = scheduleBlockedText(getI18n().text, { name: "Ada", engine }, { harnesses, selected });
  // A null `says` demands exactly null; otherwise the text only has to contain the words.
  expect(told).toEqual(says && expect.stringContaining(says));
});
