/*
 * Checks that cachedCoworkerFolder shares one request for an unchanged record and starts another
 * when the record is replaced. The fake tool call holds its answers back, so the test decides in
 * which order they arrive.
 */
import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { Coworker } from "@mivo/shared/records/coworker";
import { callerOver, type RuntimeConnection } from "@mivo/shared/runtime/calling/call";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setBridgeSource } from "../device/bridge";
import { setCurrentRuntime } from "../stores/current-runtime";
import { resetAppData } from "../stores/lifecycle";
import { putCachedRecord } from "../stores/records";
import { cachedCoworkerFolder } from "./own-folder";

beforeEach(() => setBridgeSource({ features: {} } as unknown as MivoBridge));
afterEach(() => {
  resetAppData();
  setCurrentRuntime(null);
  setBridgeSource(null);
});

it("asks for a coworker's folder again when its record changed, and drops the late answer", async () => {
  // Holds one resolver for each request, in the order they were sent, so its length is also the
  // number of requests.
  const answers: ((folder: string) => void)[] = [];
  const callTool: RuntimeConnection["callTool"] = () =>
    new Promise((resolve) => answers.push((folder) => resolve({ structuredContent: { folder } })));
  const rename = (name: string) =>
    putCachedRecord({ table: "coworkers", id: "ada", value: { name } as Coworker });
  setCurrentRuntime(callerOver({ callTool }));
  rename("Ada");
  // The first call marks the entry as asked, so the second sends nothing; both return null while
  // the answer is out.
  expect([cachedCoworkerFolder("ada"), cachedCoworkerFolder("ada")]).toEqual([null, null]);
  rename("Ada L.");
  cachedCoworkerFolder("ada");
  expect(answers).toHaveLength(2);
  answers[1]?.("/new");
  // This answer belongs to the entry that the rename replaced in the map, so what it writes there
  // is not read again.
  answers[0]?.("/old");
  await vi.waitFor(() => expect(cachedCoworkerFolder("ada")).toBe("/new"));
});
