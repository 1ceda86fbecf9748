import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import type { SessionStatus } from "@mivo/shared/runtime/protocol/status";
import { expect, it } from "vitest";
import { testPage } from "../../../device/testing";
import { setHarnesses } from "../../../stores/harnesses";
import { applySessionStatus } from "../../../stores/sessions";
import { modelChangeNeeded } from "./fit-model";

const HAIKU = "claude-haiku-4-5";
const SONNET = "claude-sonnet-4-5";

it.each([
  ["runs no longer soon", HAIKU, SONNET, "auto", HAIKU],
  ["is about to run", SONNET, HAIKU, "auto", HAIKU],
  ["neither runs nor will", SONNET, SONNET, "auto", undefined],
  ["may run, as nobody is asked", HAIKU, HAIKU, "yolo", undefined],
] as const)("finds a model that cannot judge when to ask, which the session %s", (...row) => {
  const [, model, next, mode, found] = row;
  testPage();
  setHarnesses([{ id: "claude", adapter: "claude" } as Harness]);
  const change = { model: next, state: "pending" } as const;
  const status = { session_id: "s", harness: "claude", state: "done", model, model_change: change };
  applySessionStatus(status as SessionStatus);
  expect(modelChangeNeeded("s", { active_session_id: "s" }, mode)?.model).toBe(found);
});
