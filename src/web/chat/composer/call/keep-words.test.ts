import { createExternalStore } from "@mivo/shared/stores/external-store";
import { VOICE_TEXT_OFF, type VoiceComposerState } from "@mivo/shared/voice/conversation";
import { expect, it, vi } from "vitest";
import { keepWords } from "./keep-words";

function startCall(isSent: boolean) {
  const composer = createExternalStore<VoiceComposerState>({ view: "voice", text: "" });
  const [keepTyped, keepUnsent] = [vi.fn(), vi.fn()];
  const words = keepWords(async () => isSent, keepTyped, keepUnsent);
  words.follow({ composer });
  const type = (text: string) => composer.set({ view: "keyboard", text });
  return { ...words, keepTyped, keepUnsent, type, end: () => composer.set(VOICE_TEXT_OFF) };
}

it("keeps what was said and could not be sent, under the key that it was sent with", async () => {
  const refused = startCall(false);
  expect(await refused.send("Order the chairs", "key")).toBe(false);
  expect(refused.keepUnsent.mock.calls).toEqual([["Order the chairs", "key"]]);

  const taken = startCall(true);
  await taken.send("Order the chairs", "key");
  expect(taken.keepUnsent).not.toHaveBeenCalled();
});

it("leaves what was typed in the call, and keeps it once the call is over", async () => {
  const { send, type, end, keepTyped, keepUnsent } = startCall(false);
  type("And the lamps");
  await send("And the lamps", "key");
  expect(keepUnsent).not.toHaveBeenCalled();
  end();
  expect(keepTyped.mock.calls).toEqual([["And the lamps"]]);
});
