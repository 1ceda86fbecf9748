import { expect, it } from "vitest";
import { engineIneligibility, selectableEngines } from "./eligibility";
import { engineRows } from "./engine-menu";

const engine = (id: string, routing_reason: "eligible" | "rate_limited" | "not_logged_in", more = {}) => ({
  ...{ id, routing_reason, enabled: true },
  ...more,
});

it("offers the AI apps that can take the chat, and always the chosen one", () => {
  const harnesses = [
    engine("claude", "eligible"),
    engine("codex", "rate_limited"),
    engine("cursor", "not_logged_in"),
    engine("copilot", "eligible", { copilot_mcp_blocked: true }),
    engine("vibe", "eligible", { added: false }),
    engine("opencode", "eligible"),
  ];
  const selection = ["claude", "codex", "cursor", "copilot", "vibe"];
  expect(selectableEngines(harnesses, selection, "")).toEqual(["claude", "codex"]);
  expect(selectableEngines(harnesses, selection, "cursor")).toEqual(["claude", "codex", "cursor"]);
  expect(selectableEngines(harnesses, selection, "gone")).toEqual(["gone", "claude", "codex"]);
  expect(engineIneligibility("opencode", harnesses, selection)).toBe("newChat.ineligible.disabled");
  expect(engineIneligibility("cursor", harnesses, selection)).toBe("newChat.ineligible.loggedOut");
});

it.each([
  ["all models and the app's own choice", {}, "", ["engines.modelDefault", "Big", "small"]],
  ["no model that is off", { disabledModels: ["small"] }, "", ["engines.modelDefault", "Big"]],
  ["not the app's choice where that is off", { disabledModels: ["big"] }, "", ["small"]],
  ["the chosen model though it is gone", {}, "old", ["engines.modelDefault", "Big", "small", "old"]],
  ["nothing where all is off", { disabledModels: ["big", "small"] }, "", null],
])("offers of an AI app %s", (_, more, model, labels) => {
  const models = [
    { id: "big", name: "Big" },
    { id: "small", name: "" },
  ];
  const group = { id: "claude", outOfQuota: false, models, defaultModel: "big", ...more };
  const rows = engineRows(group, { engine: "claude", model }, (key) => key);
  expect(rows?.map(({ label }) => label) ?? null).toEqual(labels);
});
