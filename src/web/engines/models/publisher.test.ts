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

it("keeps few connections busy while all AI apps hang, and none once the list is read anew", async () => {
  testPage();
  const asked = new Set<unknown>();
  const client = callerOver({
    callTool: ({ arguments: { harness } }, { signal } = {}) =>
      new Promise((_, reject) => {
        signal?.throwIfAborted();
        asked.add(harness);
        signal?.addEventListener("abort", () => {
          asked.delete(harness);
          reject(signal.reason);
        });
      }),
  });
  const publisher = createModelPublisher(
    () => () => {},
    () => true,
  );
  const all = ["claude", "codex", "copilot", "cursor", "opencode", "vibe"].map((id) => harness(id));
  void publisher.publish(client, all, () => true);
  await vi.waitFor(() => expect(asked.size).toBe(3));
  void publisher.publish(client, [harness("vibe")], () => true);
  await vi.waitFor(() => expect([...asked]).toEqual(["vibe"]));
  publisher.cancel();
});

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
