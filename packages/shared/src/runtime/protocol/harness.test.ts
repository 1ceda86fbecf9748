import { expect, it } from "vitest";
import { JsonValueSchema } from "../../values/json";
import { claudeHarnessVersion, rememberHarnesses } from "./app-api";
import { HarnessSchema, ModelInfoSchema } from "./harness";

const claude = HarnessSchema.parse({
  command_path: "/usr/bin/claude",
  id: "claude",
  adapter: "claude",
  enabled: true,
  installed: true,
  version: "2.0",
  logged_in: true,
  capabilities: [],
  health: "healthy",
  quota: null,
  routing_reason: "eligible",
});

it("keeps a model whose tier it does not know", () => {
  const model = ModelInfoSchema.parse({ id: "m", name: "M", tier: "galactic" });
  expect(model).toEqual({ id: "m", name: "M" });
});

it("knows Claude's version from a live answer only", () => {
  const { command_path: _, ...withoutCommand } = claude;
  const stored = { ...claude };
  rememberHarnesses([stored]);
  expect(claudeHarnessVersion([claude])).toBe("2.0");
  expect(claudeHarnessVersion([withoutCommand])).toBeNull();
  expect(claudeHarnessVersion([stored])).toBeUndefined();
  expect(claudeHarnessVersion([{ ...claude, stale: true }])).toBeUndefined();
  expect(claudeHarnessVersion([])).toBeUndefined();
});

it("takes JSON of any depth, and only JSON", () => {
  const deep = JSON.parse(`${"[".repeat(10_000)}${"]".repeat(10_000)}`);
  expect(JsonValueSchema.safeParse({ a: [1, null, { b: "c" }], deep }).success).toBe(true);
  for (const value of [undefined, Number.NaN, new Date(), [() => 1]]) {
    expect(JsonValueSchema.safeParse(value).success).toBe(false);
  }
});
