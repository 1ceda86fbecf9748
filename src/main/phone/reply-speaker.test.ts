import type { VoiceAudioFrame, VoiceReply, VoiceSpeak } from "@mivo/shared/voice/contract";
import { expect, it, vi } from "vitest";
import { createPhoneReplySpeaker } from "./reply-speaker";

const SOUND = { short: new Uint8Array(480), long: new Uint8Array(1920) };

/** An engine that says what the test has it say. */
function engine() {
  const spoken: { request: VoiceSpeak; say: (pcm: Uint8Array) => void; end: (reply: VoiceReply) => void }[] =
    [];
  return {
    spoken,
    speak(request: VoiceSpeak, deliver: (frame: VoiceAudioFrame) => void) {
      return new Promise<VoiceReply>((end) => {
        const say = (pcm: Uint8Array) => deliver({ type: "audio", id: request.id, seq: 0, pcm });
        spoken.push({ request, say, end });
      });
    },
    cancel: vi.fn(),
    quit: vi.fn(async () => {}),
  };
}

function speaker() {
  const voice = engine();
  const heard: [turn: string, bytes: number][] = [];
  const call = {
    replyPcm: vi.fn((turn: string, pcm: Uint8Array) => void heard.push([turn, pcm.length])),
    end: vi.fn(),
  };
  let turn = 0;
  const own = createPhoneReplySpeaker(call, voice, () => `turn ${++turn}`);
  return { ...own, voice, heard, call, say: (text: string) => own.speak(text, "en", "Puck") };
}

it("hands all of a text on, and is done once that was heard", async () => {
  const { say, voice, heard } = speaker();
  const done = say("Hello");
  await vi.waitFor(() => expect(voice.spoken).toHaveLength(1));
  const startedAt = performance.now();
  for (const pcm of [SOUND.long, SOUND.long, SOUND.short]) voice.spoken[0]?.say(pcm);
  voice.spoken[0]?.end({ ok: true });
  expect(heard).toHaveLength(1);
  expect(await done).toEqual({ ok: true });
  expect(heard).toEqual([1920, 1920, 480].map((bytes) => ["turn 1", bytes]));
  expect(performance.now() - startedAt).toBeGreaterThan(85);
});

it("says nothing more of a text that was cancelled, and waits with the next until the engine is free", async () => {
  const { say, cancel, voice, heard } = speaker();
  const first = say("One");
  await vi.waitFor(() => expect(voice.spoken).toHaveLength(1));
  voice.spoken[0]?.say(SOUND.short);
  cancel();
  expect(await first).toEqual({ ok: false, error: "cancelled" });
  expect(voice.cancel).toHaveBeenCalledWith(voice.spoken[0]?.request.id);

  const second = say("Two");
  voice.spoken[0]?.say(SOUND.long);
  expect(voice.spoken).toHaveLength(1);
  voice.spoken[0]?.end({ ok: false, error: "cancelled" });
  await vi.waitFor(() => expect(voice.spoken).toHaveLength(2));
  voice.spoken[1]?.say(SOUND.short);
  voice.spoken[1]?.end({ ok: true });
  expect(await second).toEqual({ ok: true });
  expect(heard).toEqual([
    ["turn 1", 480],
    ["turn 2", 480],
  ]);
});

it("ends the call where the sound does not get through", async () => {
  const { say, voice, call } = speaker();
  call.replyPcm.mockImplementation(() => {
    throw new Error("Voice input is full");
  });
  const done = say("Hello");
  await vi.waitFor(() => expect(voice.spoken).toHaveLength(1));
  voice.spoken[0]?.say(SOUND.short);
  expect(await done).toEqual({ ok: false, error: "engine" });
  expect(call.end).toHaveBeenCalledOnce();
});
