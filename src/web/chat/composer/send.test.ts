import { beforeEach, expect, it } from "vitest";
import type { SendOptions } from "../../stores/send-options";
import {
  getSendQueue,
  queueOutgoingMessage,
  resetSendQueues,
  setSendFailure,
  updateOutgoingMessage,
} from "../../stores/send-queue";
import type { SendResult } from "../delivery/outcome";
import type { CommandRetry } from "../open/command-retry";
import { composerSendOptions, type MessageCarrier, submitComposerMessage } from "./send";

const CHAT = "ses_chat";
const KEY = "11111111-1111-4111-8111-111111111111";
const PICTURE = { kind: "image", attachment_id: "att_1" } as const;
const UNCERTAIN: SendResult = { ok: false, error: { code: "delivery_uncertain", message: "?" } };

beforeEach(() => resetSendQueues());

/** A message that left the queue unsent. */
function failToSend(message: string, options: SendOptions) {
  updateOutgoingMessage(CHAT, queueOutgoingMessage(CHAT, message, true, 0, options, true), null);
}

it.each([
  ["the same message", "Hello", [], [], true],
  ["other words", "Hello!", [], [], false],
  ["an attachment more", "Hello", [], [PICTURE], false],
  ["somebody else", "Hello", ["ben"], [], false],
] as const)("sends %s after a failure: under the old key or a new one", (_, text, to, files, isSame) => {
  failToSend("Hello", { key: KEY, personText: "Hello" });
  const options = composerSendOptions(CHAT, text, to, files);
  expect(options.key === KEY).toBe(isSame);
  expect(options.personText).toBe(isSame ? "Hello" : undefined);
});

it("gives a message a new key when its attachments did not reach the Runtime", () => {
  failToSend("Hello", { key: KEY, personText: "Hello" });
  setSendFailure(CHAT, { code: "attachment_staging_failed", message: "" });
  const options = composerSendOptions(CHAT, "Hello");
  expect(options.key).not.toBe(KEY);
  expect(options.personText).toBe("Hello");
});

it("keeps the draft until the message was accepted, and its key while nobody knows", () => {
  const tries: SendOptions[] = [];
  const cleared: string[] = [];
  let again = () => {};
  const results: SendResult[] = [UNCERTAIN, { ok: true }];
  const flight = {
    run(start, repeat) {
      again = repeat;
      start(() => {});
    },
  } as CommandRetry;
  const carrier: MessageCarrier = {
    deliver(message, _dones, onAccepted, onResult, options) {
      expect(message).toBe("Hello");
      tries.push(options);
      const result = results.shift() ?? UNCERTAIN;
      if (result.ok) onAccepted();
      else setSendFailure(CHAT, result.error);
      onResult(result);
    },
  };
  const sending = {
    chatId: CHAT,
    flight,
    dones: 0,
    draft: { clearSent: (message: string) => void cleared.push(message) },
    carrier,
  };
  submitComposerMessage(sending, "Hello", composerSendOptions(CHAT, "Hello"));
  expect(cleared).toEqual([]);
  expect(getSendQueue(CHAT).unconfirmedDraft?.options.key).toBe(tries[0]?.key);
  expect(composerSendOptions(CHAT, "Hello").key).toBe(tries[0]?.key);
  again();
  expect(cleared).toEqual(["Hello"]);
  expect(tries[1]?.key).toBe(tries[0]?.key);
});
