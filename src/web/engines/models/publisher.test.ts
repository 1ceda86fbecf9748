import { callerOver } from "@mivo/shared/runtime/calling/call";
import type { Harness } from "@mivo/shared/runtime/protocol/harness";
import { afterEach, expect, it, vi } from "vitest";
import { testPage } from "../../device/testing";
import { getModelCatalogues } from "../../stores/models";
import { createModelPublisher } from "./publisher";

const harness = (id: string, routing_reason: Harness["routing_reason"] = "eligible"): Harness => ({
  id,
  adapter: id,
  enabled: true,
  installed: true,
  version: "1",
  logged_in: true,
  capabilities: ["code"],
  health: "healthy",
  quota: null,
  routing_reason,
});

afterEach(() => vi.unstubAllGlobals());

it("shows the models of each AI app though another one hangs", async () => {
  testPage();
  const client = callerOver({
    async callTool({ arguments: { harness } }) {
      if (harness === "claude") return new Promise<never>(() => {});
      const models = { harness, adapter: harness, capabilities: ["code"], default_model: null, models: [] };
      return { structuredContent: models };
    },
  });
  const { publish } = createModelPublisher(
    () => () => {},
    () => true,
  );
  void publish(client, [harness("claude"), harness("codex"), harness("vibe", "rate_limited")], () => true);
  await vi.waitFor(() => expect([...getModelCatalogues().byHarness.keys()]).toEqual(["codex", "vibe"]));
});
