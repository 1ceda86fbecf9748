import { createExternalStore } from "@mivo/shared/stores/external-store";
import { VOICE_TEXT_OFF, type VoiceComposerState } from "@mivo/shared/voice/conversation";
import { expect, it, vi } from "vitest";
import { EMPTY_DRAFT } from "../../../stores/draft";
import { keepWords } from "./keep-words";

function startCall(draft = "") {
  const composer = createExternalStore<VoiceComposerState>({ view: "voice", text: "" });
  const answers: ((isSent: boolean) => void)[] = [];
  const reserveSendKey = vi.fn(async () => null);
  const words = keepWords(() => new Promise((resolve) => answers.push(resolve)), {
    id: "chat:a",
    read: () => ({ ...EMPTY_DRAFT, text: draft }),
    set(text) {
      draft = text;
    },
    reserveSendKey,
  });
  words.follow({ composer });
  return {
    draft: () => draft,
    reserveSendKey,
    type: (text: string) => composer.set({ view: "keyboard", text }),
    end: () => composer.set(VOICE_TEXT_OFF),
    async send(text: string, isSent: boolean, meanwhile = () => {}) {
      const sending = words.send(text, "key");
      meanwhile();
      answers.pop()?.(isSent);
      expect(await sending).toBe(isSent);
    },
  };
}

it("keeps what was said and could not be sent, under the key that it was sent with", async () => {
  const { send, draft, reserveSendKey } = startCall("For later");
  await send("Order the lamps", true);
  expect([draft(), reserveSendKey.mock.calls]).toEqual(["For later", []]);
  await send("Order the chairs", false);
  expect(draft()).toBe("Order the chairs\n\nFor later");
  expect(reserveSendKey.mock.calls).toEqual([["Order the chairs", "key"]]);
});

it("keeps what is typed in the call with every letter, until it was sent", async () => {
  const { type, send, end, draft } = startCall("For later");
  type("Order");
  type("Order the chairs ");
  expect(draft()).toBe("Order the chairs \n\nFor later");
  await send("Order the chairs", false);
  expect(draft()).toBe("Order the chairs \n\nFor later");
  await send("Order the chairs", true);
  type("");
  expect(draft()).toBe("For later");
  type("And the lamps");
  end();
  expect(draft()).toBe("And the lamps\n\nFor later");
});

it.each([true, false])(
  "keeps what is on its way when the call ends, unless it arrives: %s",
  async (isSent) => {
    const { type, send, end, draft } = startCall();
    type("Order the chairs");
    await send("Order the chairs", isSent, end);
    expect(draft()).toBe(isSent ? "" : "Order the chairs");
  },
);
