import { writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { SessionState } from "@mivo/shared/runtime/protocol/enums";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { type LiveStores, startLiveStores } from "../../../../e2e/live-stores";
import { currentRuntime } from "../../stores/current-runtime";
import { createMessage } from "../../stores/message";
import { findChat, getCoworkers } from "../../stores/records";
import { getSendQueue } from "../../stores/send-queue";
import { getSessionEvents } from "../../stores/session-events";
import { getSessionStatus } from "../../stores/sessions";
import { focusChat } from "../../sync/session-follower";
import { sendToChat } from "./attempt";
import type { SendResult } from "./outcome";
import { sendAgain } from "./resend";
import { sendMessage } from "./send";
import { createPersonalChatStarter } from "./start/personal";
import type { Row } from "./start/planner";
import { stopChat } from "./stop";

let stores: LiveStores;
let chatId: string;

beforeAll(async () => {
  stores = await startLiveStores({ coworker: "Ada" });
});
afterAll(() => stores.stop());

const untilState = (state: SessionState) =>
  vi.waitFor(() => expect(getSessionStatus(chatId)?.state).toBe(state));

async function startChat(prompt: string) {
  const runtime = currentRuntime();
  if (!runtime) throw new Error("The Runtime is gone");
  const planner = createPersonalChatStarter(() => getCoworkers()[0] as Row<"coworkers">);
  const request = { key: crypto.randomUUID(), prompt, engine: "claude", model: null };
  const [started, again] = await Promise.all([planner.run(runtime, request), planner.run(runtime, request)]);
  if (!started.ok || !again.ok) throw new Error("No chat has started");
  expect(again.sessionId).toBe(started.sessionId);
  chatId = started.sessionId;
  await vi.waitFor(() => expect(findChat(chatId)).toBeDefined());
  focusChat(chatId);
}

beforeEach(async () => {
  await startChat("say hello");
  await untilState("done");
});

const received = () =>
  Array.from(getSessionEvents(chatId)).flatMap((event) =>
    event.type === "user_message" && event.payload.source === "send" ? event.payload.text : [],
  );

/** Sends a text as a person does who tries again until it is there. */
async function insist(text: string) {
  const message = createMessage(text);
  let result: SendResult | undefined;
  const send = async () => {
    result = await sendMessage(chatId, message);
  };
  for (await send(); !result?.ok; await send()) await new Promise((resolve) => setTimeout(resolve, 100));
}

it.each([3, 30, 60])(
  "brings each message to its session once and in order when the daemon is killed %d ms after the first set out",
  async (delay) => {
    const killed = new Promise<void>((resolve) => {
      setTimeout(() => resolve(stores.runtime().kill()), delay);
    });
    await insist("say more");
    await insist("say even more");
    await killed;
    // What still waited behind a turn that the crash ended goes out with the next message.
    await insist("say it all");
    await vi.waitFor(() => expect(received()).toContain("say it all"));
    expect(received()).toEqual(["say more", "say even more", "say it all"]);
    expect(getSendQueue(chatId).failure).toBeNull();
  },
);

it("keeps a message that is stopped on its way, and sends the next one as soon as the session has stopped", async () => {
  const stopped = sendToChat(chatId, createMessage("say nothing"));
  expect(await stopChat(chatId, undefined, "person")).toEqual({ ok: true });
  expect(await stopped).toMatchObject({ ok: false, error: { message: "The chat was explicitly stopped" } });
  expect(getSendQueue(chatId).messages).toEqual([]);

  expect(await sendToChat(chatId, createMessage("say more"))).toEqual({ ok: true });
  await vi.waitFor(() => expect(received()).toEqual(["say more"]));
  await stopChat(chatId, undefined, "person");
  expect(await sendToChat(chatId, createMessage("say even more"))).toEqual({ ok: true });
  await vi.waitFor(() => expect(received()).toEqual(["say more", "say even more"]));
});

it("sends what is written while the session stops as soon as it has stopped, once", async () => {
  const results: SendResult[] = [];
  const write = async (text: string) => {
    results.push(await sendMessage(chatId, createMessage(text)));
  };
  await write("markdown 100 times, 10 per second");
  await untilState("running");
  void stopChat(chatId, undefined, "person");
  await write("say better this");
  await vi.waitFor(() => expect(received().slice(1)).toEqual(["say better this"]));
  await untilState("done");
  expect(results).toEqual([{ ok: true }, { ok: true }]);
  expect(received()).toHaveLength(2);
  expect(getSendQueue(chatId).failure).toBeNull();
});

/** Whether Claude Code works, from its next step on. */
const setHealth = (health: "ok" | "slow" | "broken") =>
  writeFileSync(
    join(dirname(stores.runtime().directory), "state", "claude.json"),
    JSON.stringify({ signed_in: true, health }),
  );

it("also stops what a coworker had not begun when the daemon was killed", async () => {
  setHealth("slow");
  await startChat("wait 60 seconds");
  const killed = stores.runtime().kill();
  expect(await stopChat(chatId, undefined, "person")).toEqual({ ok: true });
  await killed;
  setHealth("ok");
  await untilState("cancelled");
  await vi.waitFor(() =>
    expect(getSessionEvents(chatId).at(-1)?.payload).toEqual({ reason: "cancel", origin: "person" }),
  );
});

it("carries the first message out, once, after the AI app could not start", async () => {
  setHealth("broken");
  await startChat("say good morning");
  await untilState("failed");
  setHealth("ok");
  await vi.waitFor(() => expect(getSessionEvents(chatId).at(-1)?.type).toBe("error"));
  expect(await sendAgain(chatId)).toEqual({ ok: true });
  await untilState("done");
  const types = Array.from(getSessionEvents(chatId), ({ type }) => type);
  expect(types.filter((type) => type === "user_message" || type === "text")).toEqual([
    "user_message",
    "text",
  ]);
});
