/*
 * Checks how keepWords moves text between the field of a call and the chat's draft. startCall
 * keeps the draft in a plain variable and leaves each submit open until the test answers it, so
 * that something can happen while a text is on its way.
 */
import { createExternalStore } from "@mivo/shared/stores/external-store";
import { VOICE_TEXT_OFF, type VoiceComposerState } from "@mivo/shared/voice/conversation";
import { expect, it } from "vitest";
import { EMPTY_DRAFT, joinTexts } from "../../../stores/draft";
import { keepWords } from "./keep-words";

function startCall(draft = "") {
  const composer = createExternalStore<VoiceComposerState>({ view: "voice", text: "" });
  // Each submit replaces this. keepWords calls submit before its first await, so the new function
  // is in place by the time send answers.
  let answer = (_isSent: boolean) => {};
  const submit = (text: string, _key: string, rest: string) => {
    draft = rest;
    return new Promise<boolean>((resolve) => {
      answer = (isSent) => {
        // What could not be sent comes back.
        if (!isSent) draft = joinTexts(text, draft);
        resolve(isSent);
      };
    });
  };
  const words = keepWords(submit, {
    read: () => ({ ...EMPTY_DRAFT, text: draft }),
    set(text) {
      draft = text;
    },
  });
  words.follow({ composer });
  return {
    draft: () => draft,
    type: (text: string) => composer.set({ view: "keyboard", text }),
    end: () => composer.set(VOICE_TEXT_OFF),
    async send(text: string, isSent: boolean, meanwhile = () => {}) {
      const sending = words.send(text, "key");
      meanwhile();
      answer(isSent);
      expect(await sending).toBe(isSent);
    },
  };
}

// Nothing was typed, so the whole draft is passed as the rest. A failed text comes back in front
// of it, with a blank line between.
it("leaves the draft alone when something was said", async () => {
  const { send, draft } = startCall("For later");
  await send("Order the lamps", true);
  expect(draft()).toBe("For later");
  await send("Order the chairs", false);
  expect(draft()).toBe("Order the chairs\n\nFor later");
});

it("keeps what is typed in the call with every letter, until it was sent", async () => {
  const { type, send, end, draft } = startCall("For later");
  type("Order");
  type("Order the chairs ");
  expect(draft()).toBe("Order the chairs \n\nFor later");
  // Sent without the trailing space, the text still counts as the typed one, because keepWords
  // trims before it compares.
  await send("Order the chairs", false);
  type("Order the chairs today");
  expect(draft()).toBe("Order the chairs today\n\nFor later");
  await send("Order the chairs today", true);
  type("");
  expect(draft()).toBe("For later");
  type("And the lamps");
  // Switching the composer off must not be taken for the person emptying the field, or the draft
  // would lose the lamps.
  end();
  expect(draft()).toBe("And the lamps\n\nFor later");
});

it.each([true, false])(
  "keeps what is on its way when the call ends, unless it arrives: %s",
  async (isSent) => {
    const { type, send, end, draft } = startCall();
    type("Order the chairs");
    // Here end runs between submit and its answer, when the draft is already empty; a failure then
    // has to bring the text back.
    await send("Order the chairs", isSent, end);
    expect(draft()).toBe(isSent ? "" : "Order the chairs");
  },
);
