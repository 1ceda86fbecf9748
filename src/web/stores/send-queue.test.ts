import type { RuntimeCaller } from "@mivo/shared/runtime/calling/call";
import { beforeEach, expect, it, vi } from "vitest";
import { setCurrentRuntime } from "./current-runtime";
import { createMessage } from "./message";
import {
  answerFailures,
  clearFailures,
  getSendQueue,
  markQueueRefused,
  queueOutgoingMessage,
  releaseQueuedMessages,
  resetSendQueues,
  SEND_QUEUE_LIMIT,
  sendQueues,
  setDeliveryState,
  setSendFailure,
  setUnconfirmedDraft,
  updateOutgoingMessage,
} from "./send-queue";

const FAILURE = { code: "delivery_uncertain", message: "Nobody knows" } as const;

beforeEach(() => resetSendQueues());

const messages = () => getSendQueue("c").messages.map(({ message, queued }) => [message.text, queued]);

it("is full at the limit, and takes more once the session took some", () => {
  const ids = Array.from({ length: SEND_QUEUE_LIMIT }, (_, index) =>
    queueOutgoingMessage("c", createMessage(`${index}`), true, 2, index === 0),
  );
  expect(getSendQueue("c").full).toBe(true);
  // The one that is still on its way may not have to wait.
  updateOutgoingMessage("c", Number(ids[1]), true);
  expect(getSendQueue("c").full).toBe(false);
  markQueueRefused("c");
  expect(getSendQueue("c")).toMatchObject({ full: true, refusedQueueTarget: "c" });

  const taken = new Map(ids.slice(0, 3).map((id) => [id, 3]));
  releaseQueuedMessages("c", 3, taken);
  expect(messages().slice(0, 4)).toEqual([
    ["0", true],
    ["1", false],
    ["2", false],
    ["3", true],
  ]);
  expect(getSendQueue("c")).toMatchObject({ full: false, seenDones: 3 });
  expect(getSendQueue("c")).not.toHaveProperty("refusedQueueTarget");

  const listener = vi.fn();
  const unsubscribe = sendQueues.subscribeTo("c", listener);
  releaseQueuedMessages("c", 3, taken);
  setDeliveryState("c", "unknown", "sent");
  expect(listener).not.toHaveBeenCalled();
  unsubscribe();
});

it("follows a message's delivery by its key, and doubts for good", () => {
  queueOutgoingMessage("c", createMessage("Hello", { key: "k" }), true, 0);
  setDeliveryState("c", "k", "uncertain");
  setDeliveryState("c", "k", "sent");
  expect(getSendQueue("c").messages).toMatchObject([{ deliveryState: "uncertain" }]);
  setDeliveryState("c", "k");
  expect(messages()).toEqual([]);
});

it("forgets that nobody was reached once somebody is", () => {
  const unreached = { code: "runtime_unreachable", message: "" } as const;
  setSendFailure("c", unreached);
  answerFailures.set("request", unreached);
  setSendFailure("other", FAILURE);
  setCurrentRuntime({} as RuntimeCaller);
  expect([getSendQueue("c").failure, answerFailures.get("request")]).toEqual([null, undefined]);
  expect(getSendQueue("other").failure).toBe(FAILURE);
  setCurrentRuntime(null);
});

it("keeps a message in doubt with its failure, over a new connection too", () => {
  const draft = createMessage("Hello");
  setUnconfirmedDraft("c", FAILURE, draft);
  expect(getSendQueue("c").unconfirmedDraft).toBeUndefined();
  setSendFailure("c", FAILURE);
  setUnconfirmedDraft("c", FAILURE, draft);
  resetSendQueues({ keepSendKeys: true });
  clearFailures("login_required");
  expect(getSendQueue("c")).toMatchObject({ failure: FAILURE, unconfirmedDraft: draft });
  setSendFailure("c", { code: "login_required", message: "" });
  expect(getSendQueue("c").unconfirmedDraft).toBeUndefined();
  clearFailures("login_required");
  expect(getSendQueue("c").failure).toBeNull();
});
