import { beforeEach, expect, it, vi } from "vitest";
import {
  clearLoginFailures,
  getSendQueue,
  latestOptionsForKey,
  markQueueRefused,
  queuedMessageOptions,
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

const messages = () => getSendQueue("c").messages.map(({ text, queued }) => [text, queued]);

it("is full at the limit, and takes more once the session took some", () => {
  const ids = Array.from({ length: SEND_QUEUE_LIMIT }, (_, index) =>
    queueOutgoingMessage("c", `${index}`, true, 2, {}, index === 0),
  );
  expect(getSendQueue("c").full).toBe(true);
  // The one that is still on its way may not have to wait.
  updateOutgoingMessage("c", Number(ids[1]), true);
  expect(getSendQueue("c").full).toBe(false);
  markQueueRefused("c", 2);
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
  queueOutgoingMessage("c", "Hello\n\nReply language: English", true, 0, { key: "k" });
  setDeliveryState("c", "k", "uncertain");
  setDeliveryState("c", "k", "sent");
  expect(getSendQueue("c").messages).toMatchObject([{ text: "Hello", deliveryState: "uncertain" }]);
  setDeliveryState("c", "k");
  expect(messages()).toEqual([]);
});

it("sends the same message again with the same options", () => {
  const id = queueOutgoingMessage("c", "Hello", true, 0, { key: "k" }, true);
  expect(queuedMessageOptions("c", "Hello")).toEqual({ key: "k" });
  updateOutgoingMessage("c", id, null);
  expect([messages(), queuedMessageOptions("c", "Hello", undefined, true)]).toEqual([[], { key: "k" }]);
  expect(queuedMessageOptions("c", "Hello!")).toBeUndefined();

  queueOutgoingMessage("c", "Next", false, 0, { key: "n" });
  expect(queuedMessageOptions("c", "Hello")).toBeUndefined();
  resetSendQueues({ keepSendKeys: true });
  expect([messages(), queuedMessageOptions("c", "Next"), latestOptionsForKey("c", "n")]).toEqual([
    [],
    { key: "n" },
    { key: "n" },
  ]);
  resetSendQueues();
  expect(latestOptionsForKey("c", "n")).toBeUndefined();
});

it("keeps a message in doubt with its failure, over a new connection too", () => {
  const draft = { message: "Hello", options: { key: "k" } };
  setUnconfirmedDraft("c", FAILURE, draft.message, draft.options);
  expect(getSendQueue("c").unconfirmedDraft).toBeUndefined();
  setSendFailure("c", FAILURE);
  setUnconfirmedDraft("c", FAILURE, draft.message, draft.options);
  resetSendQueues({ keepSendKeys: true });
  clearLoginFailures();
  expect(getSendQueue("c")).toMatchObject({ failure: FAILURE, unconfirmedDraft: draft });
  setSendFailure("c", { code: "login_required", message: "" });
  expect(getSendQueue("c").unconfirmedDraft).toBeUndefined();
  clearLoginFailures();
  expect(getSendQueue("c").failure).toBeNull();
});
