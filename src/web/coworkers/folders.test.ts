import "../i18n/testing";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { Coworker } from "@mivo/shared/records/coworker";
import type { HardLimit } from "@mivo/shared/records/hard-limit";
import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { coworkerSessionPaths } from "../chat/delivery/workspace";
import { setBridgeSource } from "../device/bridge";
import { setCurrentRuntime } from "../stores/current-runtime";
import { resetAppData } from "../stores/lifecycle";
import { putCachedRecord } from "../stores/records";
import { cachedCoworkerFolder, folderLabel } from "./folders";

beforeEach(() => setBridgeSource({ features: {} } as unknown as MivoBridge));
afterEach(() => {
  resetAppData();
  setCurrentRuntime(null);
  setBridgeSource(null);
});

it("asks for a coworker's folder again when its record changed, and drops the late answer", async () => {
  const answers: ((folder: string) => void)[] = [];
  const callTool: RuntimeCaller["callTool"] = () =>
    new Promise((resolve) => answers.push((folder) => resolve({ structuredContent: { folder } })));
  const rename = (name: string) =>
    putCachedRecord({ table: "coworkers", id: "ada", value: { name } as Coworker });
  setCurrentRuntime({ callTool });
  rename("Ada");
  expect([cachedCoworkerFolder("ada"), cachedCoworkerFolder("ada")]).toEqual([null, null]);
  rename("Ada L.");
  cachedCoworkerFolder("ada");
  expect(answers).toHaveLength(2);
  answers[1]?.("/new");
  answers[0]?.("/old");
  await vi.waitFor(() => expect(cachedCoworkerFolder("ada")).toBe("/new"));
});

it("lets a coworker write to its folder, but not to its limits without a yes", async () => {
  const callTool = async () => ({ structuredContent: { folder: "C:\\Mivo\\ada" } });
  const limit = (coworker_id: string | null, project_id: string | null) =>
    ({ coworker_id, project_id }) as HardLimit;
  const limits = [
    { id: "own", value: limit("ada", null) },
    { id: "projects", value: limit(null, "p") },
    { id: "others", value: limit("bob", null) },
  ];
  const files = ["limits.md", "adrs/hard-limit-own.md", "adrs/hard-limit-projects.md"];
  expect(await coworkerSessionPaths({ coworkerId: "ada", projectId: "p" }, limits, { callTool })).toEqual({
    paths: { writable_dirs: ["C:/Mivo/ada"], ask_paths: files.map((file) => `C:/Mivo/ada/${file}`) },
  });
});

it.each([
  ["/home/mia/Garden/", "Garden"],
  ["C:\\Users\\Mia\\Garden\\", "Garden"],
  ["/data/scratch/ses_01a2cf63-1d34-7763-a0f1-359ac33e22af/", "Chat folder"],
  ["/data/coworkers/ada", "Ada’s folder"],
  ["/home/mia/coworkers/lists", "lists"],
  ["/", "/"],
])("names the folder %s on screen", (path, label) => {
  putCachedRecord({ table: "coworkers", id: "ada", value: { name: "Ada" } as Coworker });
  expect(folderLabel(path)).toBe(label);
});
