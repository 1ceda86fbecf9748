import type { ModelsOutput } from "@mivo/shared/runtime/protocol/harness";
import { expect, it } from "vitest";
import type { ModelEntry } from "./entries";
import { disabledAfter, type ModelFilter, modelListItems } from "./items";

const entry = (
  id: "claude" | "opencode",
  name: string,
  models: readonly string[],
  disabled: readonly string[],
) =>
  ({
    id,
    name,
    adapter: id,
    checking: false,
    data: {
      catalogue: { models: models.map((model) => ({ id: model, name: model })) } as unknown as ModelsOutput,
      disabled,
    },
  }) satisfies ModelEntry;

const ENTRIES = [
  entry("claude", "Claude", ["opus", "sonnet", "haiku"], ["haiku"]),
  entry("opencode", "OpenCode", ["openrouter/sonnet", "opencode/big", "anthropic/opus"], []),
];

const lines = (filter: Partial<ModelFilter>) =>
  modelListItems(ENTRIES, { query: "", onOnly: false, ...filter }).map((item) =>
    item.kind === "group"
      ? `${item.app} ${item.catalogue ?? ""} ${item.on}/${item.total}: ${item.ids}`
      : `${item.on ? "+" : "-"} ${item.model.id}`,
  );

it("lists the models that match below their group, which counts all of its own", () => {
  expect(lines({ query: " SONNET " })).toEqual([
    "Claude  2/3: sonnet",
    "+ sonnet",
    "OpenCode OpenRouter 1/1: openrouter/sonnet",
    "+ openrouter/sonnet",
  ]);
  expect(lines({ query: "opencode zen" })).toEqual([
    "OpenCode OpenCode Zen 1/1: opencode/big",
    "+ opencode/big",
  ]);
  expect(lines({ query: "claude" }).slice(1)).toEqual(["+ opus", "+ sonnet", "- haiku"]);
  expect(lines({ query: "claude", onOnly: true }).slice(1)).toEqual(["+ opus", "+ sonnet"]);
});

it("switches models together, and keeps the order of those that stay off", () => {
  const change = { engine: "claude", ids: ["b", "c"] } as const;
  expect(disabledAfter(["c", "a"], { ...change, on: false })).toEqual(["c", "a", "b"]);
  expect(disabledAfter(["c", "a"], { ...change, on: true })).toEqual(["a"]);
});
