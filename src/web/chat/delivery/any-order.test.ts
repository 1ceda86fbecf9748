import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startLiveChat } from "../../../../e2e/live-chat";
import { type LiveStores, startLiveStores } from "../../../../e2e/live-stores";
import { currentRuntime } from "../../stores/current-runtime";
import { createMessage, type Message } from "../../stores/message";
import { activeSessionOf, findChat } from "../../stores/records";
import { seededRandom } from "../../stores/sample-random";
import { getSessionEvents } from "../../stores/session-events";
import { getSessionStatus } from "../../stores/sessions";
import { focusChat } from "../../sync/session-follower";
import { switchChatEngine } from "./continuation/choose";
import { followContinuations } from "./continuation/read";
import { continuationBlocksWork } from "./continuation/rules";
import { retryChatContinuation } from "./continuation/start";
import type { SendResult } from "./outcome";
import { sendMessage } from "./send";
import { stopChat } from "./stop";

let stores: LiveStores;
let stopFollowing: () => void;
let chatId: string;

beforeAll(async () => {
  stores = await startLiveStores({ coworker: "Ada" });
  stopFollowing = followContinuations();
  chatId = await startLiveChat();
});
afterAll(async () => {
  stopFollowing();
  await stores.stop();
});

const received = () =>
  (findChat(chatId)?.value.session_ids ?? []).flatMap((id) =>
    Array.from(getSessionEvents(id)).flatMap((event) =>
      event.type === "user_message" && event.payload.source === "send" ? (event.payload.key ?? "") : [],
    ),
  );

const SEED = 302;
it("brings each message to the chat once, whatever the person does and the Runtime suffers meanwhile", async () => {
  const random = seededRandom(SEED);
  const results = new Map<Message, SendResult | undefined>();
  const send = (message: Message) => {
    results.set(message, undefined);
    return sendMessage(chatId, message).then((result) => results.set(message, result));
  };
  const pause = () => new Promise((resolve) => setTimeout(resolve, random() * 400));
  // The Runtime does what it was asked to, and the page never hears of it.
  let lostAnswers = 0;
  const fetchWell = globalThis.fetch;
  vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
    const answer = await fetchWell(...request);
    const isCommand = /"name":"(?:send|steer|cancel|resume)"/.test(String(request[1]?.body));
    if (lostAnswers === 0 || !isCommand) return answer;
    lostAnswers -= 1;
    await answer.body?.cancel();
    throw new TypeError("The answer was lost");
  });
  const steps = {
    send: () => void send(createMessage(random() < 0.3 ? "wait 1 seconds" : `say ${results.size}`)),
    stop: () => void stopChat(chatId, undefined, "person"),
    switch: () =>
      void switchChatEngine(chatId, { harness: random() < 0.5 ? "claude" : "codex", model: null }),
    kill: () => stores.runtime().kill(),
    lose() {
      lostAnswers = 2;
      steps.send();
    },
    again() {
      const failed = [...results].find(([, result]) => result?.ok === false);
      if (failed) void send(failed[0]);
    },
  };
  const order = ["send", "send", "send", "switch", "stop", "again", "lose", "kill"] as const;
  for (let step = 0; step < 24; step += 1) {
    steps[order[Math.floor(random() * order.length)] ?? "send"]();
    await pause();
  }

  lostAnswers = 0;
  // In the end the person only tries again what did not work.
  focusChat(chatId);
  await vi.waitFor(async () => {
    expect(currentRuntime()).not.toBeNull();
    if (continuationBlocksWork(chatId)) await retryChatContinuation(chatId);
    expect(continuationBlocksWork(chatId)).toBe(false);
  });
  for (const message of results.keys())
    await vi.waitFor(async () => {
      if (results.get(message)?.ok === false) await send(message);
      expect(results.get(message)).toEqual({ ok: true });
    });
  focusChat(chatId);
  await vi.waitFor(() => expect(getSessionStatus(activeSessionOf(chatId))?.state).toBe("done"));
  const keys = [...results.keys()].map(({ key }) => key);
  await vi.waitFor(() => expect(received().toSorted()).toEqual(keys.toSorted()));
});
