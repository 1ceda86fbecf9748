import { callerOver, createRuntimeCaller, type RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import {
  connectClient,
  startTestRuntime,
  type TestClient,
  type TestRuntime,
} from "../../../../platform/runtime/src/daemon/testing";
import { setCurrentRuntime } from "../../stores/current-runtime";
import { createAttachmentUploader, takeArrived } from "./chunked-upload";
import { FileReaderOfNode } from "./testing";

const MIB = 1_048_576;
let runtime: TestRuntime;
let client: TestClient;
let caller: RuntimeCaller;

beforeAll(async () => {
  vi.stubGlobal("FileReader", FileReaderOfNode);
  runtime = await startTestRuntime();
  client = await connectClient(runtime);
  caller = createRuntimeCaller(client.client);
});
afterAll(async () => {
  vi.unstubAllGlobals();
  client.client.close();
  await runtime.stop();
});

it("goes on where it was after the connection was lost, on either side of an answer", async () => {
  const data = Buffer.alloc(2 * MIB + 5, "mivo");
  const stages: string[] = [];
  let calls = 0;
  const lost = new TypeError("fetch failed");
  /** Loses every third request before the Runtime has it, and every fourth answer. */
  const unreliable = callerOver({
    ...caller,
    async callTool(request, options) {
      calls += 1;
      if (calls % 3 === 0) throw lost;
      const answer = await caller.connection.callTool(request, options);
      if (calls % 4 === 0) throw lost;
      return answer;
    },
  });
  setCurrentRuntime(unreliable);
  const result = await createAttachmentUploader("chat:one").transfer(
    new File([data], "words.txt"),
    "text/plain",
    {
      id: crypto.randomUUID(),
      stage(stage, sent) {
        stages.push(`${stage} ${sent}`);
        // The next connection is there at once.
        if (stage === "reconnecting") setTimeout(() => setCurrentRuntime({ ...unreliable }));
      },
      signal: new AbortController().signal,
    },
  );
  expect(result).toMatchObject({ ok: true, attachment: { kind: "document", media_type: "text/plain" } });
  expect(stages).toContain(`uploading ${2 * MIB}`);
  expect(stages.some((stage) => stage.startsWith("reconnecting"))).toBe(true);
  const { selections } = await client.call("attachment_selection", { action: "read", draft_id: "chat:one" });
  expect(selections).toEqual([
    { attachment_id: result.ok && result.attachment.id, upload_id: expect.any(String) },
  ]);
});

it("leaves to the next page what had arrived whole, and nothing else", async () => {
  /** What there is of a file whose page ended before this step. */
  async function leftBefore(step: string) {
    const control = { id: crypto.randomUUID(), stage() {}, signal: new AbortController().signal };
    await new Promise<void>((end) => {
      const ending = callerOver({
        ...caller,
        callTool(request, options) {
          if (request.arguments?.action !== step) return caller.connection.callTool(request, options);
          end();
          return new Promise(() => {});
        },
      });
      setCurrentRuntime(ending);
      const file = new File(["Dear"], "letter.txt");
      void createAttachmentUploader("chat:two").transfer(file, "text/plain", control);
    });
    setCurrentRuntime(caller);
    return takeArrived("chat:two", control.id);
  }
  expect(await leftBefore("chunk")).toBeNull();
  const arrived = await leftBefore("complete");
  expect(arrived).toMatchObject({ kind: "document", media_type: "text/plain" });
  expect(await leftBefore("select")).toEqual(arrived);
});
