import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MivoBridge } from "@mivo/shared/bridge/members";
import type { SessionState } from "@mivo/shared/runtime/enums";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { installScriptedApps } from "../../../../platform/runtime/src/harness/testing";
import { connectClient, startTestRuntime, type TestRuntime } from "../../../../platform/runtime/src/testing";
import { accountStore } from "../../account/store";
import { setBridgeSource } from "../../runtime/bridge";
import type { Schedule } from "../../runtime/event-batcher";
import { useRuntimeSession } from "../../runtime/session-controller";
import { focusChat } from "../../runtime/session-follower";
import { startRecordTables } from "../../stores/record-tables";
import { getChats } from "../../stores/records";
import { getSendQueue, queuedMessageOptions } from "../../stores/send-queue";
import { getSessionEvents } from "../../stores/session-events";
import { getSessionStatus } from "../../stores/sessions";
import { createSendController } from "./controller";
import type { SendResult } from "./outcome";
import { resumeAndSend } from "./resume-and-send";
import { sendChatMessage } from "./send-message";
import { stopChat } from "./stop";

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

let home: string;
let environment: Record<string, string>;
let runtime: TestRuntime;
let chatId: string;
const leave: (() => void)[] = [];
const owner = { user_id: "mia", organization_id: "acme" };

const startRuntime = async () => {
  runtime = await startTestRuntime({ directory: join(home, "runtime"), environment });
  return { url: runtime.url, token: runtime.token };
};
const bridge = {
  features: { localHost: true },
  connection: async () => ({ url: runtime.url, token: runtime.token }),
  reconnect: startRuntime,
} as unknown as MivoBridge;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), "mivo-delivery-"));
  environment = await installScriptedApps(home);
  vi.stubGlobal("window", Object.assign(new EventTarget(), { location: { hash: "" }, mivo: undefined }));
  vi.stubGlobal("document", Object.assign(new EventTarget(), { visibilityState: "visible" }));
  vi.stubGlobal("history", { state: null });
  vi.stubGlobal("localStorage", { getItem: () => null, setItem() {} });
  vi.stubGlobal("WebSocket", WebSocket);
  setBridgeSource(bridge);
  await startRuntime();
  accountStore.set({ ...accountStore.getSnapshot(), phase: "signedIn", account: owner as never });
  leave.push(startRecordTables(owner), useRuntimeSession({ schedule }));
});
afterAll(async () => {
  for (const stop of leave) stop();
  await runtime.stop();
  setBridgeSource(null);
  vi.unstubAllGlobals();
  rmSync(home, { recursive: true, force: true });
});

/** The waits between tries to connect are cut short. */
const schedule: Schedule = (callback, ms) => {
  const timer = setTimeout(callback, ms / 20);
  return () => clearTimeout(timer);
};
const until = (check: () => void) => vi.waitFor(check, { timeout: 20_000, interval: 20 });
const untilState = (state: SessionState) => until(() => expect(getSessionStatus(chatId)?.state).toBe(state));

beforeEach(async () => {
  const { call, client } = await connectClient(runtime);
  const coworker = { version: 1, ...owner, name: "Ada", engine: null, model: null };
  await call("records_put", { collection: "coworkers", id: "ada", value: coworker });
  const { chat_id, folder } = await call("prepare_chat", { key: randomUUID() });
  chatId = String(chat_id);
  await call("spawn", {
    cwd: folder,
    key: randomUUID(),
    scratch_chat_id: chatId,
    harness: "claude",
    app_scope: JSON.stringify([owner.organization_id, owner.user_id, "local"]),
    first_delivery: {
      coworker_id: "ada",
      project_id: null,
      thread_id: null,
      folder,
      message: "say hello",
      title: "Hello",
    },
  });
  await client.close();
  await until(() => expect(getChats().map(({ id }) => id)).toContain(chatId));
  focusChat(chatId);
  await untilState("done");
});

const received = () =>
  Array.from(getSessionEvents(chatId)).flatMap((event) =>
    event.type === "user_message" && event.payload.source === "send" ? event.payload.text : [],
  );

/** Sends a text as a person does who tries again until it is there. */
async function insist(text: string) {
  const controller = createSendController(chatId);
  let result: SendResult | undefined;
  const send = (): Promise<void> =>
    controller.deliver(
      text,
      0,
      () => {},
      (answer) => {
        result = answer;
      },
      queuedMessageOptions(chatId, text, undefined, true),
    );
  for (await send(); !result?.ok; await send()) await new Promise((resolve) => setTimeout(resolve, 100));
}

it.each([2, 12, 40])(
  "brings a message to its session once when the daemon is killed %d ms after it set out",
  async (delay) => {
    setTimeout(() => runtime.kill(), delay);
    await insist("say more");
    await insist("say even more");
    await until(() => expect(received()).toContain("say even more"));
    expect(received()).toEqual(["say more", "say even more"]);
    expect(getSendQueue(chatId).failure).toBeNull();
  },
);

it("keeps a message that is stopped on its way, and sends the next one as soon as the session has stopped", async () => {
  const hooks = { onPickup: () => undefined };
  const stopped = sendChatMessage(chatId, "say nothing", 1, {}, hooks);
  expect(await stopChat(chatId, undefined, "person")).toEqual({ ok: true });
  expect(await stopped).toMatchObject({ ok: false, error: { message: "The chat was explicitly stopped" } });
  expect(getSendQueue(chatId).messages).toEqual([]);
  expect(queuedMessageOptions(chatId, "say nothing")).toBeDefined();

  expect(await sendChatMessage(chatId, "say more", 1, {}, hooks)).toEqual({ ok: true });
  await until(() => expect(received()).toEqual(["say more"]));
  await stopChat(chatId, undefined, "person");
  expect(await resumeAndSend(chatId, "say even more", 2)).toEqual({ ok: true });
  await until(() => expect(received()).toEqual(["say more", "say even more"]));
});
