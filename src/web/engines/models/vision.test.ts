/*
 * Checks which models count as seeing pictures, first one by one and then over a list of apps.
 * Both parts use one made-up catalogue whose app has vision: one model says nothing of its own
 * abilities, the other names only code.
 */
import type { ModelsOutput } from "@mivo/shared/runtime/protocol/harness";
import { expect, it } from "vitest";
import { seesImages, visionModels } from "./vision";

const catalogue = (harness: string, more: Partial<ModelsOutput> = {}): ModelsOutput => ({
  harness,
  adapter: harness,
  capabilities: ["code", "vision"],
  default_model: null,
  models: [
    { id: "sees", name: "Sees" },
    { id: "reads", name: "", capabilities: ["code"] },
  ],
  ...more,
});

it("knows the models that see pictures", () => {
  const blind = catalogue("codex", { capabilities: ["code"] });
  expect(seesImages(undefined, "any")).toBe(true);
  expect(seesImages(catalogue("claude"), "sees")).toBe(true);
  expect(seesImages(catalogue("claude"), "reads")).toBe(false);
  expect(seesImages(blind, "sees")).toBe(false);

  const able = { routing_reason: "eligible", capabilities: ["vision"] } as const;
  const engines = [
    { id: "claude", ...able },
    { id: "codex", ...able },
    { id: "cursor", ...able, routing_reason: "not_logged_in" as const },
    { id: "vibe", ...able },
  ];
  const known = new Map(["claude", "cursor", "vibe"].map((id) => [id, catalogue(id)] as const));
  // One model is left of four apps: codex has a catalogue without vision, cursor is not eligible
  // and vibe is not among the allowed.
  const found = visionModels(engines, known.set("codex", blind), ["claude", "codex", "cursor"]);
  expect(found).toEqual([{ engine: "claude", model: "sees", name: "Sees" }]);
});
